/*
 * Runs tables of cloud answers through the checks that decide whether a code was sent or somebody
 * is signed in. Each row becomes a test of its own, named after its answer or its description.
 */
import { expect, test } from "vitest";
import { classifyRejection, provesCodeSent, provesSignIn } from "./auth-answers.ts";

/**
 * An empty record is proof, but a message alone is not: once anything is there, `code` or
 * `success` must be too. The unknown member `ticket` spoils an otherwise good answer.
 */
const receipts: [answer: unknown, isProof: boolean][] = [
  [{}, true],
  [{ code: 0 }, true],
  [{ code: "0", error: null, message: "sent" }, true],
  [{ success: true }, true],
  [{ message: "sent" }, false],
  [{ success: true, ticket: "5" }, false],
  [{ success: true, error: {} }, false],
  [{ success: true, message: "Verification required" }, false],
  [{ success: "true" }, false],
  [{ code: null }, false],
  [{ success: true, message: null }, false],
  [[], false],
  ["ok", false],
  [null, false],
];
for (const [answer, isProof] of receipts) {
  test(`${JSON.stringify(answer)} ${isProof ? "proves" : "doesn't prove"} that a code was sent`, () => {
    expect(provesCodeSent(answer)).toBe(isProof);
  });
}

/**
 * Exactly the greatest length allowed, so that one more character below makes it too long.
 */
const accessToken = "a".repeat(16_384);
/**
 * The last member is the expected reason, or null for a sign-in. The row with both a numeric
 * message and a failing code shows that the type is judged first.
 */
const signIns: [about: string, answer: unknown, rejection: string | null][] = [
  ["a long token", { accessToken, refreshToken: "", expiresIn: 5 }, null],
  ["marks that say nothing", { accessToken, loginType: "", tfaKey: "", captcha: false, challenge: null }, null],
  ["a text", "ok", "AUTH_SHAPE"],
  ["a message that is no text", { accessToken, message: 5, code: 1 }, "AUTH_TYPES"],
  ["a failure beside a token", { accessToken, code: 1 }, "AUTH_REJECTED"],
  ["another step to do", { accessToken, loginType: "tfa" }, "AUTH_CHALLENGE"],
  ["a captcha to solve", { accessToken, message: "请完成验证" }, "AUTH_CHALLENGE"],
  ["no token", { success: true }, "AUTH_TOKEN_MISSING"],
  ["a token that is too long", { accessToken: `${accessToken}a` }, "AUTH_TOKEN_INVALID"],
  ["a token in two words", { accessToken: "a b" }, "AUTH_TOKEN_INVALID"],
  ["a refresh token that is none", { accessToken, refreshToken: null }, "AUTH_TOKEN_INVALID"],
];
for (const [about, answer, rejection] of signIns) {
  test(`${about} ${rejection ? "signs nobody in" : "is a sign-in"}`, () => {
    expect(provesSignIn(answer)).toBe(rejection === null);
    // Left out for good answers, for which the classification would still name a reason:
    // AUTH_UNCLASSIFIED.
    if (rejection) expect(classifyRejection(answer)).toBe(rejection);
  });
}
