import { translateKey } from "../../shell/i18n.ts";

/** What the assistant says: the key of a text, or its own words. */
export interface Reply {
  replyKey?: string;
  replyArgs?: unknown[];
  reply?: string;
}

export function copilotReplyText({ replyKey, replyArgs = [], reply = "" }: Reply): string {
  return replyKey ? translateKey(replyKey, ...replyArgs) : reply;
}
