import { apiClient } from "../../shell/api.ts";
import { type AppContext, standBy } from "../../shell/app-context.ts";
import type { Collection } from "../../shell/assets/library-records.ts";
import { isOfferedHere } from "../../shell/desktop-bridge.ts";
import { el } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { confirmDialog, promptDialog } from "../../shell/overlays/dialogs.ts";
import { showToast } from "../../shell/toast.ts";
import { exportCollectionCsv } from "../collections/collection-csv.ts";
import { openSmartFolderEditor } from "../collections/smart-folders.ts";
import { menuEntry, showContextMenu } from "../menus/generic-ctx-menu.ts";

/** The colour chooser of the system may still report its choice just after the focus has left it. */
const CHOOSER_REST_MS = 200;

let app: Pick<AppContext, "fetchModels" | "exportCollection" | "getActiveView" | "setActiveView"> = standBy;

export function initCollectionMenus(given: typeof app): void {
  app = given;
}

/** What can be done with a project. */
export function openCollectionMenu(event: MouseEvent, project: Collection): void {
  const { name, color, pinned, parentId } = project;
  const pinText = translate(pinned ? "sidebar.ctx.unpin" : "sidebar.ctx.pin");
  const pinnedText = translate(pinned ? "sidebar.unpinnedToast" : "sidebar.pinnedToast");
  const unnestedText = translate("sidebar.unnestedToast");
  showContextMenu(event, [
    menuEntry("pin", pinText, () => change(project, { pinned: !pinned }, pinnedText)),
    ...(parentId
      ? [menuEntry("ungroup", translate("sidebar.ctx.unnest"), () => change(project, { parentId: null }, unnestedText))]
      : []),
    menuEntry("pencil", translate("sidebar.ctx.rename"), () => rename(project)),
    menuEntry("palette", translate("sidebar.ctx.recolor"), () => recolor(project, event)),
    menuEntry("copy", translate("sidebar.ctx.duplicate"), () => duplicate({ name, color, type: "normal" })),
    ...(isOfferedHere("chooseExportDirectory")
      ? [menuEntry("download", translate("export.filesToComputer"), () => app.exportCollection(project))]
      : []),
    menuEntry("file-spreadsheet", translate("export.metadataCsv"), () => exportCollectionCsv(project)),
    "separator",
    deleteEntry(project, translate("deleteFolderTitle"), translate("confirmDeleteCol", name)),
  ]);
}

/** What can be done with a smart view. */
export function openSmartFolderMenu(event: MouseEvent, view: Collection): void {
  const { id, name, rules } = view;
  showContextMenu(event, [
    menuEntry("settings", translate("sidebar.ctx.editRules"), () => openSmartFolderEditor(id)),
    menuEntry("pencil", translate("sidebar.ctx.rename"), () => rename(view)),
    menuEntry("copy", translate("sidebar.ctx.duplicate"), () => duplicate({ name, type: "smart", rules })),
    "separator",
    deleteEntry(view, translate("deleteSmartFolderTitle"), translate("confirmDeleteSmartFolder", name)),
  ]);
}

async function change({ id }: Collection, patch: Partial<Collection>, doneText: string): Promise<void> {
  await apiClient.patch(addressOf(id), patch);
  showToast(doneText);
  await app.fetchModels();
}

async function rename(collection: Collection): Promise<void> {
  const answer = await promptDialog(translate("sidebar.renamePrompt", collection.name), {
    title: translate("sidebar.renameTitle"),
    defaultValue: collection.name,
  });
  const name = answer?.trim();
  if (name && name !== collection.name) await change(collection, { name }, translate("sidebar.renamedToast"));
}

/** Opens the system's colour chooser, which needs an input in the page, where the menu was. */
function recolor(project: Collection, { clientX, clientY }: MouseEvent): void {
  const input = el("input", { type: "color", className: "color-chooser", value: project.color ?? "" });
  input.style.left = `${clientX}px`;
  input.style.top = `${clientY}px`;
  input.addEventListener("change", () => {
    input.remove();
    void change(project, { color: input.value }, translate("sidebar.recoloredToast"));
  });
  input.addEventListener("blur", () => setTimeout(() => input.remove(), CHOOSER_REST_MS));
  document.body.append(input);
  input.focus();
  input.click();
}

async function duplicate(original: Pick<Collection, "name" | "color" | "type" | "rules">): Promise<void> {
  const name = translate("sidebar.duplicateSuffix", original.name);
  await apiClient.post("/api/collections", { ...original, name });
  showToast(translate("sidebar.duplicatedToast"));
  await app.fetchModels();
}

function deleteEntry({ id }: Collection, title: string, question: string) {
  const action = async () => {
    if (!(await confirmDialog(question, { title, confirmText: title, danger: true }))) return;
    await apiClient.delete(addressOf(id));
    if (app.getActiveView().id === id) app.setActiveView({ type: "all", id: null }); // nothing is left to show there
    await app.fetchModels();
  };
  return { ...menuEntry("trash", translate("sidebar.ctx.delete"), action), danger: true };
}

function addressOf(id: string): string {
  return `/api/collections/${encodeURIComponent(id)}`;
}
