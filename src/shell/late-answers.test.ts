import { expect, test } from "vitest";
import { createLateAnswerGuard } from "./late-answers.ts";

test("an answer counts until a later one stands, not merely because another is under way", () => {
  const guard = createLateAnswerGuard();
  const [first, second, third] = [guard.ask(), guard.ask(), guard.ask()];
  expect([second(), first(), third(), third()]).toEqual([true, false, true, true]);
});

test("nothing that was asked before the question changed counts", () => {
  const guard = createLateAnswerGuard();
  const old = guard.ask();
  guard.forget();
  expect([old(), guard.ask()()]).toEqual([false, true]);
});
