import { randomBytes } from "node:crypto";
import { type Check, exactRecord, orNull, text, wholeNumber } from "../../common/exact-record.ts";
import { copyPlain } from "../../common/plain-copy.ts";
import { equalInConstantTime } from "../core/constant-time.ts";

/** What a window shows. Its main frame is another one as soon as it holds another document. */
export interface WindowPage {
  readonly mainFrame: object | null;
  send(channel: string, data: unknown): void;
}

/** What went wrong in a plug-in's tool. */
export interface ToolError {
  message?: string | null;
  code?: string | null;
  statusCode?: number | null;
}

interface PendingCall {
  callId: string;
  page: WindowPage;
  /** Whether the plug-in may still do what it was asked for. */
  verify: () => boolean;
  complete: (result: unknown, error: ToolError | null) => void;
}

interface ToolAnswer {
  callId: string;
  nonce: string;
  result?: unknown;
  error?: ToolError | null;
}

/** For so long a call takes an answer. */
export const TOOL_ANSWER_MS = 10_000;

const MAX_ANSWER_BYTES = 262_144;
const MAX_RESULT = { maxDepth: 16, maxValues: 10_000, maxItems: 10_000, allowsRepeats: true };

const message = text({ maxLength: 2000 });
const errorRecord = exactRecord<object, ToolError>(
  {},
  { message: orNull(message), code: orNull(text({ maxLength: 128 })), statusCode: orNull(wholeNumber(400, 599)) },
);
const errorOrItsMessage: Check<ToolError> = (value) =>
  typeof value === "string" ? { message: message(value) } : errorRecord(value);

const pending = new Map<string, PendingCall & { frame: object; nonce: string; expires: number }>();

/**
 * Lets only the page that was asked answer a call of a plug-in's tool, once and in time. Whatever else comes changes
 * nothing: the call goes on waiting. The server issues and cancels the calls, the desktop process hands in the answers.
 */
export const completionGuard = Object.freeze({ issue, consume, cancel });

/** Answers the word that the page has to give back with its answer. */
function issue(call: PendingCall): string {
  const frame = call.page.mainFrame;
  if (!call.callId || pending.has(call.callId) || !frame) throw new Error("COMPLETION_ISSUE_INVALID");
  const nonce = randomBytes(32).toString("hex");
  pending.set(call.callId, { ...call, frame, nonce, expires: Date.now() + TOOL_ANSWER_MS });
  return nonce;
}

/** Whether the answer has ended its call. To be asked only for what the application's own page sends. */
function consume(from: { page: object; frame: object | null }, payload: unknown): boolean {
  const answer = readAnswer(payload);
  const call = answer && pending.get(answer.callId);
  if (!call || Date.now() >= call.expires) return false;
  const isSameDocument = from.page === call.page && from.frame === call.frame && call.page.mainFrame === call.frame;
  if (!isSameDocument || !equalInConstantTime(answer.nonce, call.nonce) || !call.verify()) return false;
  cancel(answer.callId);
  call.complete(answer.result, answer.error ?? null);
  return true;
}

function cancel(callId: string): void {
  pending.delete(callId);
}

/** Null for what no page of ours would send. */
function readAnswer(payload: unknown): ToolAnswer | null {
  const check = exactRecord<Pick<ToolAnswer, "callId" | "nonce">, Pick<ToolAnswer, "result" | "error">>(
    { callId: text(), nonce: text() },
    { result: (result) => copyPlain(result, MAX_RESULT), error: orNull(errorOrItsMessage) },
  );
  try {
    const answer = check(payload);
    return Buffer.byteLength(JSON.stringify(answer)) <= MAX_ANSWER_BYTES ? answer : null;
  } catch {
    return null;
  }
}
