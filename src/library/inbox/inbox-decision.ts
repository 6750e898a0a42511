import { apiClient } from "../../shell/api.ts";
import { errorMessage } from "../../shell/display-values.ts";
import { type TextKey, translate } from "../../shell/i18n.ts";
import { showToast } from "../../shell/toast.ts";

export type InboxDecision = "archive" | "ignore";

const DONE_TEXTS = {
  archive: "renderLibrary.archivedToast",
  ignore: "renderLibrary.ignoredToast",
} satisfies Record<InboxDecision, TextKey>;

interface ToolAnswer {
  ok?: boolean;
  error?: string;
  result?: { ok?: boolean; error?: string };
}

/**
 * Takes an asset out of the inbox, into the library or out of sight, and says how it went. "failed" means that the
 * tool ran in vain, as for an asset that is gone; "refused" that it didn't run, so that another try may succeed.
 */
export async function decideInboxAsset(
  id: string,
  decision: InboxDecision,
  sayDone = () => showToast(translate(DONE_TEXTS[decision]), "success"),
): Promise<"done" | "failed" | "refused"> {
  const { ok, error, result } = await runTool(`asset.inbox.${decision}`, id);
  if (ok === true && result?.ok !== false) {
    sayDone();
    return "done";
  }
  const reason = result?.error ?? error ?? translate("modelActions.unknownError");
  showToast(translate("modelActions.failedPrefix") + reason, "error");
  return ok === true ? "failed" : "refused";
}

async function runTool(name: string, assetId: string): Promise<ToolAnswer> {
  try {
    return (await apiClient.post<ToolAnswer | undefined>(`/api/agent/tools/${name}`, { assetId })) ?? {};
  } catch (error) {
    return { ok: false, error: errorMessage(error) };
  }
}
