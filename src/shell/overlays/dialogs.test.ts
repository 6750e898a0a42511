import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { installDesktopBridge } from "../desktop-bridge-stand-in.ts";
import { confirmDialog, promptDialog } from "./dialogs.ts";
import { topLayer } from "./layers.ts";

const box = () => document.getElementById("dlg-box")!;
const shownMessage = async (message: string) => {
  await vi.waitFor(() => expect(document.getElementById("dlg-message")?.textContent).toBe(message));
  await vi.waitFor(() => expect(document.getElementById("dlg-overlay")?.hidden).toBe(false));
};
const press = (key: string, target: Element = document.activeElement!) => {
  const event = new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true });
  target.dispatchEvent(event);
  return event;
};
const click = (selector: string) => document.querySelector<HTMLElement>(selector)!.click();

beforeEach(() => {
  document.body.innerHTML = "<button id='before'>Delete</button>";
  document.getElementById("before")!.focus();
});
afterEach(() => vi.restoreAllMocks());

test("a second question waits for the first, so one click answers one question", async () => {
  const first = confirmDialog("First?");
  const second = confirmDialog("Second?");
  await shownMessage("First?");
  click(".btn-confirm");
  expect(await first).toBe(true);
  await shownMessage("Second?");
  click(".btn-cancel");
  expect(await second).toBe(false);
});

test("Escape declines, is marked as used, and gives the focus back", async () => {
  const answer = confirmDialog("<b>Sure?</b>", { danger: true });
  await shownMessage("<b>Sure?</b>");
  expect(document.activeElement?.classList).toContain("btn-cancel");
  expect(topLayer()).toBe(box());
  expect(press("Escape").defaultPrevented).toBe(true);
  expect(await answer).toBe(false);
  expect(document.activeElement?.id).toBe("before");
  expect(topLayer()).toBeNull();
});

const answers = [
  { name: "Enter takes the text as it is", act: () => press("Enter"), gives: " Box " },
  {
    name: "Enter on the cancel button too",
    act: () => press("Enter", box().querySelector(".btn-cancel")!),
    gives: " Box ",
  },
  { name: "Escape gives nothing", act: () => press("Escape"), gives: null },
  { name: "a click on the backdrop gives nothing", act: () => click("#dlg-overlay"), gives: null },
];
for (const { name, act, gives } of answers) {
  test(`a prompt: ${name}`, async () => {
    const answer = promptDialog("Name?", { defaultValue: " Box " });
    await shownMessage("Name?");
    expect(document.activeElement).toBe(box().querySelector("input"));
    act();
    expect(await answer).toBe(gives);
  });
}

test("a press inside the box leaves the question open", async () => {
  const answer = promptDialog("Name?");
  await shownMessage("Name?");
  box().click();
  box().dispatchEvent(new Event("pointerdown", { bubbles: true }));
  click("#dlg-overlay"); // what began in the box as marking a text ended outside
  expect(document.getElementById("dlg-overlay")?.hidden).toBe(false);
  press("Enter");
  expect(await answer).toBe("");
});

test("a question that the desktop can't make room for counts as declined", async () => {
  const failed = vi.fn();
  window.addEventListener("browser-workspace-error", failed, { once: true });
  const desktop = installDesktopBridge({
    browserWorkspace: { command: async () => ({ hidden: false }) as never, subscribe: () => () => {} },
  });
  expect(await confirmDialog("Sure?")).toBe(false);
  expect(await promptDialog("Name?")).toBeNull();
  desktop.remove();
  expect(failed).toHaveBeenCalled();
  expect(document.getElementById("dlg-overlay")?.hidden ?? true).toBe(true);
});
