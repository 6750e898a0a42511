import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { completionGuard } from "./completion-guard.ts";

const frame = { document: "first" };
const page = { mainFrame: frame as object | null, send: vi.fn() };
const from = { page, frame };
const complete = vi.fn();
let mayAnswer: boolean;
let nonce: string;

beforeEach(() => {
  vi.useFakeTimers();
  complete.mockReset();
  page.mainFrame = frame;
  mayAnswer = true;
  nonce = completionGuard.issue({ callId: "call", page, verify: () => mayAnswer, complete });
});
afterEach(() => {
  completionGuard.cancel("call");
  vi.useRealTimers();
});

const answer = (members: object = {}) => ({ callId: "call", nonce, result: "done", error: null, ...members });

/** `levels` lists in each other. */
const nested = (levels: number): unknown => (levels === 0 ? [] : [nested(levels - 1)]);
const circular: unknown[] = [];
circular.push(circular);

const forged: [what: string, payload: () => unknown][] = [
  ["with a wrong nonce", () => answer({ nonce: "0".repeat(64) })],
  ["to another call", () => answer({ callId: "other" })],
  ["with a further member", () => answer({ statusCode: 200 })],
  ["that isn't a record", () => [answer()]],
  ["with a date", () => answer({ result: new Date() })],
  ["with a circle", () => answer({ result: circular })],
  ["that is too deep", () => answer({ result: nested(17) })],
  ["that is too long", () => answer({ result: "x".repeat(262_144) })],
  ["with a status that is no failure", () => answer({ error: { statusCode: 200 } })],
];
for (const [what, payload] of forged) {
  test(`an answer ${what} counts for nothing, and the call goes on waiting`, () => {
    expect(completionGuard.consume(from, payload())).toBe(false);
    expect(complete).not.toHaveBeenCalled();
    expect(completionGuard.consume(from, answer())).toBe(true);
  });
}

const strangers: [who: string, sender: () => typeof from | { page: object; frame: null }][] = [
  ["another window", () => ({ page: { ...page }, frame })],
  ["a frame inside the page", () => ({ page, frame: { document: "inner" } })],
  ["a frame that has gone", () => ({ page, frame: null })],
  [
    "the document that came after the asked one",
    () => {
      page.mainFrame = { document: "second" };
      return { page, frame: page.mainFrame as typeof frame };
    },
  ],
];
for (const [who, sender] of strangers) {
  test(`${who} can't answer, even with the right nonce`, () => {
    expect(completionGuard.consume(sender(), answer())).toBe(false);
    expect(complete).not.toHaveBeenCalled();
  });
}

test("a call takes one answer, in time, and as long as its plug-in may give one", () => {
  mayAnswer = false;
  expect(completionGuard.consume(from, answer())).toBe(false);
  mayAnswer = true;
  vi.advanceTimersByTime(9_999);
  const shared = { name: "a" };
  expect(completionGuard.consume(from, answer({ result: [shared, shared, nested(14)] }))).toBe(true);
  expect(completionGuard.consume(from, answer())).toBe(false);
  expect(complete.mock.calls).toEqual([[[shared, shared, nested(14)], null]]);

  nonce = completionGuard.issue({ callId: "call", page, verify: () => true, complete });
  vi.advanceTimersByTime(10_000);
  expect(completionGuard.consume(from, answer())).toBe(false);
});

test("a tool's failure is an answer, as a record or as a text", () => {
  const error = { message: "No paper", code: null, statusCode: 409 };
  expect(completionGuard.consume(from, answer({ result: null, error }))).toBe(true);
  nonce = completionGuard.issue({ callId: "call", page, verify: () => true, complete });
  expect(completionGuard.consume(from, answer({ result: null, error: "No paper" }))).toBe(true);
  expect(complete.mock.calls).toEqual([
    [null, error],
    [null, { message: "No paper" }],
  ]);
});
