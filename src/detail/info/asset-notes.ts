import { errorMessage } from "../../shell/display-values.ts";
import { byId } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import type { Asset } from "../../shell/library-records.ts";
import { showToast } from "../../shell/toast.ts";
import { detailApp, findDetailAsset, updateAssetRecord } from "../shown-asset.ts";
import { changeAsset } from "./asset-changes.ts";

const PAUSE_MS = 800;
const SAVED_HINT_MS = 2000;

/** What was typed and not sent yet, with the asset that it belongs to: the panel may show another one by then. */
let unsaved: { asset: Asset; text: string; timer: ReturnType<typeof setTimeout> } | null = null;
let hintTimer: ReturnType<typeof setTimeout> | undefined;

export function bindAssetNotes(): void {
  const field = byId<HTMLTextAreaElement>("model-notes");
  field?.addEventListener("input", () => {
    const asset = findDetailAsset(detailApp.getCurrentModelId());
    if (!asset) return;
    clearTimeout(unsaved?.timer);
    unsaved = { asset, text: field.value, timer: setTimeout(saveNotesNow, PAUSE_MS) };
    showHint(translate("detail.editingHint"));
  });
  window.addEventListener("pagehide", sendWithPage);
}

export function renderNotes(asset: Asset): void {
  const field = byId<HTMLTextAreaElement>("model-notes");
  if (field) field.value = asset.notes ?? "";
  showHint("");
}

/** Doesn't wait for the pause in typing any longer. */
export function saveNotesNow(): void {
  const { asset, text } = takeUnsaved() ?? {};
  if (asset && text !== undefined) void saveNotes(asset, text);
}

async function saveNotes(asset: Asset, text: string): Promise<void> {
  updateAssetRecord(asset, { notes: text }); // even if the server refuses, the text stays where it is seen
  const isShown = () => detailApp.getCurrentModelId() === asset.id && !unsaved;
  try {
    await changeAsset(asset, () => ({ notes: text }));
  } catch (error) {
    if (isShown()) showHint(translate("settings.saveFailed"));
    showToast(errorMessage(error), "error");
    return;
  }
  if (isShown()) showHint(translate("detail.savedHint"), SAVED_HINT_MS);
}

/** The browser finishes this request even though the page is gone. */
function sendWithPage(): void {
  const { asset, text } = takeUnsaved() ?? {};
  if (!asset) return;
  void fetch(`/api/models/${encodeURIComponent(asset.id)}`, {
    method: "PATCH",
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify({ notes: text }),
    keepalive: true,
  }).catch(() => {});
}

function takeUnsaved() {
  const taken = unsaved;
  clearTimeout(taken?.timer);
  unsaved = null;
  return taken;
}

function showHint(text: string, forMs?: number): void {
  clearTimeout(hintTimer);
  byId("notes-save-hint")?.replaceChildren(text);
  if (forMs) hintTimer = setTimeout(() => showHint(""), forMs);
}
