import { apiClient } from "../../shell/api.ts";
import { type TextKey, translate } from "../../shell/i18n.ts";
import { showToast } from "../../shell/toast.ts";

export type InboxDecision = "archive" | "ignore";

const DONE_TEXTS = {
  archive: "renderLibrary.archivedToast",
  ignore: "renderLibrary.ignoredToast",
} satisfies Record<InboxDecision, TextKey>;

interface ToolAnswer {
  ok?: boolean;
  result?: { ok?: boolean; error?: string };
}

/**
 * Takes an asset out of the inbox, into the library or out of sight, and says how it went. "failed" means that the
 * tool ran in vain, as for an asset that is gone; "refused" that it didn't run.
 */
export async function decideInboxAsset(
  id: string,
  decision: InboxDecision,
  sayDone = () => showToast(translate(DONE_TEXTS[decision]), "success"),
): Promise<"done" | "failed" | "refused"> {
  const { ok, result } = await apiClient.post<ToolAnswer>(`/api/agent/tools/asset.inbox.${decision}`, { assetId: id });
  if (ok !== true) return "refused";
  if (result?.ok === false) {
    showToast(
      translate("modelActions.failedPrefix") + (result.error ?? translate("modelActions.unknownError")),
      "error",
    );
    return "failed";
  }
  sayDone();
  return "done";
}
