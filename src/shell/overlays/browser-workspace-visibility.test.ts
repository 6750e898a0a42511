import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { installDesktopBridge } from "../desktop-bridge-stand-in.ts";
import {
  hideBrowserViewForDialog,
  isOverlayCovering,
  observeBrowserViewLayout,
} from "./browser-workspace-visibility.ts";

Element.prototype.getAnimations ??= () => []; // the test's document can't animate

const contentBox = new DOMRect(100, 100, 400, 400);
const boxes = new Map<string, DOMRect>();
beforeEach(() => {
  boxes.clear();
  boxes.set("qb-content", contentBox);
  vi.spyOn(Element.prototype, "getBoundingClientRect").mockImplementation(function (this: Element) {
    return boxes.get(this.id) ?? new DOMRect();
  });
});
afterEach(() => {
  vi.restoreAllMocks();
  document.body.innerHTML = "";
});

const overlays = [
  { name: "over the page", markup: "<p id='x'></p>", box: new DOMRect(0, 0, 200, 200), covers: true },
  { name: "that only touches it", markup: "<p id='x'></p>", box: new DOMRect(0, 0, 100, 200), covers: false },
  { name: "that can't be seen", markup: "<p id='x' style='opacity: 0'></p>", box: contentBox, covers: false },
  { name: "in a hidden part", markup: "<div aria-hidden='true'><p id='x'></p></div>", box: contentBox, covers: false },
  { name: "that is a closed inbox", markup: "<p id='agent-inbox-panel'></p>", box: contentBox, covers: false },
  {
    name: "that is a peeking inbox",
    markup: "<p id='agent-inbox-panel' class='is-peeking'></p>",
    box: contentBox,
    covers: true,
  },
];
for (const { name, markup, box, covers } of overlays) {
  test(`an overlay ${name} ${covers ? "covers" : "doesn't cover"} the browser's page`, () => {
    document.body.innerHTML = markup;
    const element = document.querySelector("p")!;
    boxes.set(element.id, box);
    expect(isOverlayCovering(element, contentBox)).toBe(covers);
  });
}

test("an overlay that is only fading in covers the page already", () => {
  document.body.innerHTML = "<p id='x' style='opacity: 0'></p>";
  const overlay = document.querySelector("p")!;
  boxes.set("x", contentBox);
  vi.spyOn(overlay, "getAnimations").mockReturnValue([{} as Animation]);
  expect(isOverlayCovering(overlay, contentBox)).toBe(true);
});

test("the page is hidden while a dialog is about to open or stands over it", async () => {
  document.body.innerHTML = "<div id='browser-view' class='active'><div id='qb-content'></div></div>";
  const report = vi.fn();
  const stop = observeBrowserViewLayout((isVisible) => report(isVisible));
  const isVisibleNow = async () => {
    report.mockClear();
    window.dispatchEvent(new Event("browser-workspace-layout"));
    await vi.waitFor(() => expect(report).toHaveBeenCalled());
    return report.mock.lastCall?.[0];
  };
  expect(await isVisibleNow()).toBe(true);

  let answer: (value: { hidden: boolean }) => void = () => {};
  const desktop = installDesktopBridge({
    browserWorkspace: {
      command: () => new Promise((resolve) => (answer = resolve as never)),
      subscribe: () => () => {},
    },
  });
  const hiding = hideBrowserViewForDialog();
  expect(await isVisibleNow()).toBe(false);
  answer({ hidden: true });
  expect(await hiding).toBe(true);
  expect(await isVisibleNow()).toBe(true);

  boxes.set("dlg-overlay", contentBox);
  document.body.insertAdjacentHTML("beforeend", "<div id='dlg-overlay'></div>");
  expect(await isVisibleNow()).toBe(false);
  stop();
  desktop.remove();
});

test("a desktop that doesn't answer in time keeps the dialog closed", async () => {
  vi.useFakeTimers();
  const desktop = installDesktopBridge({
    browserWorkspace: { command: () => new Promise(() => {}), subscribe: () => () => {} },
  });
  const hiding = hideBrowserViewForDialog();
  await vi.advanceTimersByTimeAsync(2000);
  expect(await hiding).toBe(false);
  vi.useRealTimers();
  desktop.remove();
});
