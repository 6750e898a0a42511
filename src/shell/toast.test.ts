/*
 * Runs notices on a fake clock to pin down when they fade and vanish. The tests share one toast
 * element, and the clock runs on between them.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { showToast } from "./toast.ts";

beforeAll(() => vi.useFakeTimers());
afterAll(() => vi.useRealTimers());
const toast = () => document.getElementById("app-toast")!;

test("a new notice stays for its whole time, even when it comes into the fading of the last", () => {
  showToast("<b>one</b>", "error");
  expect(toast().textContent).toBe("<b>one</b>");
  // 2500 ms of showing and 100 ms of the fade.
  vi.advanceTimersByTime(2600);
  expect(toast().style.opacity).toBe("0");
  showToast("two", 5000);
  vi.advanceTimersByTime(4999);
  expect([toast().hidden, toast().style.opacity, toast().style.background]).toEqual([false, "1", ""]);
  // 4999 + 301 = 5300 ms: the 5000 asked for and the 300 of the fade.
  vi.advanceTimersByTime(301);
  expect(toast().hidden).toBe(true);
});

test("a duration of 0 keeps a notice", () => {
  showToast("working", "info", 0);
  vi.advanceTimersByTime(60_000);
  expect(toast().hidden).toBe(false);
});
