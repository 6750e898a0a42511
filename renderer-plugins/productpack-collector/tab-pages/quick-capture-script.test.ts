import { afterEach, expect, test, vi } from "vitest";
import { buildQuickCaptureScript, QUICK_CAPTURE_DRAIN_SCRIPT } from "./quick-capture-script.ts";

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const run = (script: string): unknown => new Function(`return ${script}`)();

test("a double click on the button over a picture asks for its product once", () => {
  vi.useFakeTimers();
  vi.spyOn(HTMLImageElement.prototype, "getBoundingClientRect").mockReturnValue(new DOMRect(0, 0, 200, 200));
  const url = "https://item.taobao.com/item.htm?id=7";
  document.body.innerHTML = `<a href="${url}"><img alt="Vase"></a>`;
  run(buildQuickCaptureScript({ capture: "Collect", queued: "Added" }));
  const button = document.querySelector("button")!;
  button.click();
  button.click();
  expect(button.textContent).toBe("Added");
  expect(run(QUICK_CAPTURE_DRAIN_SCRIPT)).toMatchObject([{ url, title: "Vase" }]);
  vi.advanceTimersByTime(1800);
  button.click();
  expect(run(QUICK_CAPTURE_DRAIN_SCRIPT)).toHaveLength(1);
});
