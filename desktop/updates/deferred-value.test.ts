/*
 * Checks when the factory of a deferred value runs: not before the first read, again after a
 * throw, and not at all once a value was set.
 */
import { expect, test, vi } from "vitest";
import { DeferredValue } from "./deferred-value.ts";

test("a value is made once, even when it is none, and again after a failure", () => {
  const produce = vi.fn<() => unknown>().mockImplementationOnce(() => {
    throw new Error("not yet");
  });
  const deferred = new DeferredValue(produce);
  expect(() => deferred.value).toThrow("not yet");
  expect(deferred.hasValue).toBe(false);
  // The mock now returns undefined, which must count as a made value. Two reads add one call to
  // the failed one, hence two in all.
  expect([deferred.value, deferred.value]).toEqual([undefined, undefined]);
  expect(deferred.hasValue).toBe(true);
  expect(produce).toHaveBeenCalledTimes(2);
});

test("a value that was set is never made", () => {
  const produce = vi.fn(() => 1);
  const deferred = new DeferredValue(produce);
  deferred.value = 2;
  expect(deferred.value).toBe(2);
  expect(produce).not.toHaveBeenCalled();
  expect(() => new DeferredValue(null as never)).toThrow(TypeError);
});
