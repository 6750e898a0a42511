import type { WatchFolder } from "../../common/desktop-records.ts";
import { formatDateTime } from "../shell/date-texts.ts";
import { desktopBridge } from "../shell/desktop-bridge.ts";
import { byId, el } from "../shell/element.ts";
import { failureReason } from "../shell/failure-reason.ts";
import { translate } from "../shell/i18n.ts";
import { icon } from "../shell/icon-element.ts";
import { createKeptRows } from "../shell/lists/kept-rows.ts";
import { confirmDialog } from "../shell/overlays/dialogs.ts";
import { createPageDialog, disableDuring } from "../shell/overlays/page-dialog.ts";
import { showToast } from "../shell/toast.ts";

const FAILURE_NOTICE_MS = 7000;

const showRows = createKeptRows(({ id }: WatchFolder) => id, createFolderRow);

let dialog: ReturnType<typeof createPageDialog> | null = null;

/** Lists the folders that the desktop watches. Their places on disk never reach the page. */
export function initWatchFolders(): void {
  const overlay = byId("watch-folders-overlay");
  if (!overlay) return;
  dialog = createPageDialog(overlay, { onClose: () => byId("add-btn")?.focus() });
  byId("watch-folders-close-btn")?.addEventListener("click", closeWatchFolders);
  const add = byId<HTMLButtonElement>("watch-folder-add-btn");
  add?.addEventListener("click", () => void disableDuring(add, addWatchFolder));
  byId("watch-folders-list")?.addEventListener("click", ({ target }) => {
    const button = (target as Element).closest<HTMLButtonElement>("button[data-action]");
    const id = button?.closest<HTMLElement>("[data-folder-id]")?.dataset.folderId;
    if (button && id) void disableDuring(button, () => actOnFolder(id, button.dataset.action as FolderAction));
  });
  desktopBridge()?.onWatchFoldersChanged?.((folders) => {
    if (dialog?.isOpen()) renderWatchFolders(folders);
  });
}

export async function openWatchFolders(): Promise<void> {
  dialog?.open(byId("watch-folder-add-btn"));
  await loadWatchFolders();
}

function closeWatchFolders(): void {
  dialog?.close();
}

async function loadWatchFolders(): Promise<void> {
  try {
    renderWatchFolders((await desktopBridge()?.listWatchFolders?.()) ?? []);
  } catch (error) {
    showToast(translate("watchFolders.loadFailed", failureReason(error)), "error");
  }
}

function renderWatchFolders(folders: readonly WatchFolder[]): void {
  const list = byId("watch-folders-list");
  const watched = Array.isArray(folders) ? folders : [];
  showRows(list, watched);
  if (watched.length === 0) list?.replaceChildren(emptyNote());
}

type FolderAction = "toggle" | "remove";

async function addWatchFolder(): Promise<void> {
  try {
    const folder = await desktopBridge()?.addWatchFolder?.();
    if (!folder) return;
    showToast(translate("watchFolders.added", nameOf(folder)), "success");
    await loadWatchFolders();
  } catch (error) {
    showToast(translate("watchFolders.addFailed", failureReason(error)), "error", FAILURE_NOTICE_MS);
  }
}

async function actOnFolder(id: string, action: FolderAction): Promise<void> {
  const bridge = desktopBridge();
  try {
    const folder = (await bridge?.listWatchFolders())?.find((listed) => listed.id === id);
    if (!bridge || !folder) return;
    if (action === "toggle") await bridge.setWatchFolderPaused(id, !folder.paused);
    else if (!(await confirmRemoval(folder))) return;
    else {
      await bridge.removeWatchFolder(id);
      showToast(translate("watchFolders.removed", nameOf(folder)), "success");
    }
    await loadWatchFolders();
  } catch (error) {
    showToast(translate("watchFolders.actionFailed", failureReason(error)), "error");
  }
}

function confirmRemoval(folder: WatchFolder): Promise<boolean> {
  return confirmDialog(translate("watchFolders.removeBody", nameOf(folder)), {
    title: translate("watchFolders.removeTitle"),
    confirmText: translate("watchFolders.remove"),
    danger: true,
  });
}

function createFolderRow(id: string) {
  const name = el("b", { className: "cut" });
  const state = el("p", { className: "hint num" });
  const error = el("p", { className: "tone-danger", role: "alert" });
  const toggle = folderButton("toggle");
  const remove = folderButton("remove");
  const about = el("div", { className: "cut" }, name, state, error);
  const root = el("div", { className: "file-row", "data-folder-id": id }, icon("folder-clock"), about, toggle, remove);
  return { root, show };

  function show(folder: WatchFolder) {
    const { paused, status, lastImportedAt, lastError } = folder;
    const stateText = translate(`watchFolders.status.${status || "watching"}`);
    name.textContent = nameOf(folder);
    name.title = nameOf(folder);
    state.textContent = lastImportedAt ? `${stateText} · ${formatDateTime(lastImportedAt)}` : stateText;
    error.hidden = !lastError;
    if (error.textContent !== (lastError ?? "")) error.textContent = lastError; // else it is read out each time
    toggle.textContent = translate(paused ? "watchFolders.resume" : "watchFolders.pause");
    remove.textContent = translate("watchFolders.remove");
  }
}

function folderButton(action: FolderAction): HTMLElement {
  const className = `btn btn-quiet btn-small${action === "remove" ? " danger" : ""}`;
  return el("button", { type: "button", className, "data-action": action });
}

function emptyNote(): HTMLElement {
  return el(
    "div",
    {},
    el("b", {}, translate("watchFolders.emptyTitle")),
    el("p", { className: "hint" }, translate("watchFolders.emptyBody")),
  );
}

function nameOf({ displayName }: WatchFolder): string {
  return displayName || translate("watchFolders.unnamed");
}
