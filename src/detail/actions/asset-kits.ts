import { apiClient } from "../../shell/api.ts";
import { type AppContext, standBy } from "../../shell/app-context.ts";
import { translate } from "../../shell/i18n.ts";
import { confirmDialog, promptDialog } from "../../shell/overlays/dialogs.ts";
import { showToast } from "../../shell/toast.ts";

type KitsApp = Pick<
  AppContext,
  "getModels" | "getCtxTargetId" | "getSelectedIds" | "fetchModels" | "renderLibrary" | "hideCtxMenu"
>;

let app: KitsApp = standBy;

export function initAssetKits(given: KitsApp): void {
  app = given;
}

/** Makes a kit of the selected assets and the one whose menu is open. */
async function groupCtxWithSelected(): Promise<void> {
  app.hideCtxMenu();
  const targetId = app.getCtxTargetId();
  if (!targetId) return;
  const ids = [...new Set([...app.getSelectedIds(), targetId])];
  const defaultValue = translate("groupSuiteDefault");
  const typed = await promptDialog(translate("groupSuitePrompt"), {
    title: translate("groupSuiteTitle"),
    defaultValue,
  });
  if (typed === null) return;
  const groupName = typed || defaultValue;
  await change(async () => {
    const { ok, affected = 0 } = await apiClient.post<{ ok?: boolean; affected?: number }>("/api/models/group", {
      ids,
      groupName,
    });
    return ok && translate("modelActions.groupedIntoKit", affected, groupName);
  });
}

/** Dissolves the kit that the asset belongs to. */
export async function ungroupCtxModel(): Promise<void> {
  app.hideCtxMenu();
  const asset = app.getModels().find(({ id }) => id === app.getCtxTargetId());
  if (!asset?.groupId) return;
  const title = translate("ungroupSuiteTitle");
  if (!(await confirmDialog(translate("confirmUngroupSuite", asset.groupName ?? ""), { title }))) return;
  const path = `/api/models/group/${encodeURIComponent(asset.groupId)}`;
  await change(async () => {
    const { ok } = await apiClient.delete<{ ok?: boolean }>(path);
    return ok && translate("modelActions.kitDisbanded");
  });
}

/** Runs a change that answers what to say of it; one that fails has changed nothing, and nothing is said. */
async function change(run: () => Promise<string | false | undefined>): Promise<void> {
  const done = await run().catch(() => false as const);
  if (!done) return;
  showToast(done, "success");
  await app.fetchModels();
  app.renderLibrary();
}

declare global {
  interface Window {
    groupCtxWithSelected?: typeof groupCtxWithSelected;
    ungroupCtxModel?: typeof ungroupCtxModel;
  }
}
Object.assign(window, { groupCtxWithSelected, ungroupCtxModel });
