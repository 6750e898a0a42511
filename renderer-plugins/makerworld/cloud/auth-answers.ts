import { isPlainRecord } from "../../../common/exact-record.ts";
import type { AuthRejection, CloudRecord } from "../makerworld.ts";

const MAX_TOKEN_LENGTH = 16_384;
/** All that the answer to a request for a code may hold. */
const RECEIPT_MEMBERS = ["code", "success", "error", "message"];
const CHALLENGE_WORDS = /captcha|challenge|verification required|验证|校验/i;

/** Whether an answer proves that a code was sent. One that isn't understood in full proves nothing. */
export function provesCodeSent(answer: unknown): boolean {
  if (!isPlainRecord(answer)) return false;
  const isPlain = Object.entries(answer).every(
    ([name, value]) => RECEIPT_MEMBERS.includes(name) && (value === null || typeof value !== "object"),
  );
  const isProven = Object.keys(answer).length === 0 || answer.code !== undefined || answer.success !== undefined;
  return isPlain && isProven && !isMarkedAsFailed(answer) && hasHarmlessMessage(answer);
}

/** Whether an answer proves that somebody is signed in, and nothing else is asked of him. */
export function provesSignIn(answer: unknown): boolean {
  if (!isPlainRecord(answer)) return false;
  const isRefused = isMarkedAsFailed(answer) || !hasHarmlessMessage(answer) || asksForMore(answer);
  return !isRefused && hasUsableTokens(answer);
}

/** The first reason that applies. It is for people only, and never decides whether an answer is taken. */
export function classifyRejection(answer: unknown): AuthRejection {
  if (!isPlainRecord(answer)) return "AUTH_SHAPE";
  const { message, accessToken } = answer;
  if (message !== undefined && typeof message !== "string") return "AUTH_TYPES";
  if (isMarkedAsFailed(answer)) return "AUTH_REJECTED";
  if (asksForMore(answer) || !hasHarmlessMessage(answer)) return "AUTH_CHALLENGE";
  if (accessToken === undefined || accessToken === "") return "AUTH_TOKEN_MISSING";
  return hasUsableTokens(answer) ? "AUTH_UNCLASSIFIED" : "AUTH_TOKEN_INVALID";
}

function isMarkedAsFailed({ success, code, error }: CloudRecord): boolean {
  const isGood = isOneOf(success, undefined, true) && isOneOf(code, undefined, 0, "0");
  return !isGood || !isOneOf(error, undefined, null, false, 0, "");
}

function hasHarmlessMessage({ message }: CloudRecord): boolean {
  return message === undefined || (typeof message === "string" && !CHALLENGE_WORDS.test(message));
}

function asksForMore({ loginType, tfaKey, challenge, captcha }: CloudRecord): boolean {
  const isDone = isOneOf(loginType, undefined, "") && isOneOf(tfaKey, undefined, "");
  return !isDone || [challenge, captcha].some((value) => !isOneOf(value, undefined, "", false, null));
}

function hasUsableTokens({ accessToken, refreshToken = "" }: CloudRecord): boolean {
  const isToken = (value: unknown): value is string => typeof value === "string" && value.length <= MAX_TOKEN_LENGTH;
  return isToken(accessToken) && /^\S+$/.test(accessToken) && isToken(refreshToken);
}

function isOneOf(value: unknown, ...accepted: readonly unknown[]): boolean {
  return accepted.includes(value);
}
