import { runAgentTool } from "../../shell/agent-tool.ts";
import { type TextKey, translate } from "../../shell/i18n.ts";
import { showToast } from "../../shell/toast.ts";

export type InboxDecision = "archive" | "ignore";

const DONE_TEXTS = {
  archive: "renderLibrary.archivedToast",
  ignore: "renderLibrary.ignoredToast",
} satisfies Record<InboxDecision, TextKey>;

/** Takes an asset out of the inbox, into the library or out of sight, and says how it went. */
export async function decideInboxAsset(
  id: string,
  decision: InboxDecision,
  sayDone = () => showToast(translate(DONE_TEXTS[decision]), "success"),
): Promise<"done" | "failed" | "refused"> {
  const answer = await runAgentTool(`asset.inbox.${decision}`, { assetId: id });
  if (answer.outcome === "done") sayDone();
  else showToast(translate("modelActions.failedPrefix") + answer.reason, "error");
  return answer.outcome;
}
