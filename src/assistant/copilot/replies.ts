import { translate, translateKey } from "../../shell/i18n.ts";

/** What the assistant says: the key of a text, or its own words. */
export interface Reply {
  replyKey?: string;
  replyArgs?: unknown[];
  reply?: string;
}

/** The server says in Chinese, whatever the user's language, that the model's answer wasn't a plan. */
const NO_PLAN = "LLM 返回格式解析失败";

export function copilotReplyText({ replyKey, replyArgs = [], reply = "" }: Reply): string {
  if (replyKey) return translateKey(replyKey, ...replyArgs);
  return reply === NO_PLAN ? translate("agentReply.cannotPlan") : reply;
}
