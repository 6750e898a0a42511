import { apiClient } from "../../shell/api.ts";
import { type AppContext, standBy } from "../../shell/app-context.ts";
import { readTags } from "../../shell/assets/typed-tags.ts";
import { translate } from "../../shell/i18n.ts";
import { confirmDialog, promptDialog } from "../../shell/overlays/dialogs.ts";
import { showToast } from "../../shell/toast.ts";
import { readAllModels } from "../listing/read-models.ts";
import { menuEntry, showContextMenu } from "../menus/generic-ctx-menu.ts";

let app: Pick<AppContext, "fetchModels" | "getActiveView" | "setActiveView"> = standBy;

export function initTagMenu(given: typeof app): void {
  app = given;
}

export function openTagMenu(event: MouseEvent, tag: string): void {
  showContextMenu(event, [
    menuEntry("pencil", translate("sidebar.ctx.rename"), () => renameTag(tag)),
    { ...menuEntry("trash", translate("sidebar.ctx.delete"), () => deleteTag(tag)), danger: true },
  ]);
}

async function renameTag(tag: string): Promise<void> {
  const title = translate("sidebar.renameTagTitle");
  const answer = await promptDialog(translate("sidebar.renameTagPrompt", tag), { title, defaultValue: tag });
  const newTags = readTags(answer ?? "");
  if (newTags.length === 0 || answer?.trim() === tag) return;
  const count = await changeTag(tag, newTags);
  showToast(translate("sidebar.tagRenamedToast", count));
  await app.fetchModels();
}

async function deleteTag(tag: string): Promise<void> {
  const title = translate("sidebar.deleteTagTitle");
  const question = translate("sidebar.confirmDeleteTag", tag);
  if (!(await confirmDialog(question, { title, confirmText: title, danger: true }))) return;
  const count = await changeTag(tag);
  showToast(translate("sidebar.tagDeletedToast", count));
  await app.fetchModels();
}

/** Puts others, if any, in the place of a tag on all assets that bear exactly this text, and gives their number. */
async function changeTag(tag: string, newTags: string[] = []): Promise<number> {
  const ids = await findBearers(tag);
  const removeTags = newTags.includes(tag) ? [] : [tag];
  if (ids.length > 0) await apiClient.post("/api/batch", { action: "edit", ids, removeTags, addTags: newTags });
  if (removeTags.length > 0) leaveTag(tag, newTags[0]);
  return ids.length;
}

/** Nothing is left to show there: whoever looks at the tag's assets follows them to its new name. */
function leaveTag(tag: string, newTag?: string): void {
  const { type, id } = app.getActiveView();
  if (type === "tag" && id === tag) app.setActiveView(newTag ? { type, id: newTag } : { type: "all", id: null });
}

/** The server compares tags in small letters and splits what it is asked for at commas, so its answer is only a start. */
async function findBearers(tag: string): Promise<string[]> {
  const assets = await readAllModels(tag.includes(",") ? {} : { tags: tag });
  return assets.filter(({ tags }) => tags.includes(tag)).map(({ id }) => id);
}
