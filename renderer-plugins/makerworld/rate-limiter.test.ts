/*
 * Counts on a fake clock how many waits have completed, with bounds that hold for any jitter up to
 * 300 ms.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { _RateLimiter } from "./rate-limiter.ts";

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

test("three requests go at once, the next ones a second apart", async () => {
  const limiter = new _RateLimiter();
  let gone = 0;
  void (async () => {
    for (; gone < 5; gone++) await limiter.wait();
  })();
  // The fourth wait takes 1000 to 1300 ms, so three have gone at 999 and four at 1300.
  await vi.advanceTimersByTimeAsync(999);
  expect(gone).toBe(3);
  await vi.advanceTimersByTimeAsync(301);
  expect(gone).toBe(4);
  await vi.advanceTimersByTimeAsync(1300);
  expect(gone).toBe(5);
});

test("a clock that is set back holds nobody up", async () => {
  const limiter = new _RateLimiter(1, 1);
  await limiter.wait();
  // Unclamped, the hour would count as minus 3600 tokens.
  vi.setSystemTime(Date.now() - 3_600_000);
  let isGone = false;
  void limiter.wait().then(() => (isGone = true));
  await vi.advanceTimersByTimeAsync(1300);
  expect(isGone).toBe(true);
});
