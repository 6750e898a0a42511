import { apiClient } from "../../shell/api.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { errorMessage } from "../../shell/display-values.ts";
import { byId } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { showToast } from "../../shell/toast.ts";
import { detailApp, findDetailAsset, updateAssetRecord } from "../shown-asset.ts";
import { changeAsset } from "./asset-changes.ts";

const PAUSE_MS = 800;
const SAVED_HINT_MS = 2000;
/** A browser takes no more than 64 KiB from a page that goes. */
const LONGEST_LAST_WORDS = 20_000;

/** What was typed and not sent yet, with the asset that it belongs to: the panel may show another one by then. */
let unsaved: { asset: Asset; text: string; timer: ReturnType<typeof setTimeout> } | null = null;
/** The field's text as the server last had it. */
let knownText = "";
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
  // The desktop's server no longer knows a page that goes, and not every browser asks it before.
  window.addEventListener("beforeunload", saveWithPage);
  window.addEventListener("pagehide", saveWithPage);
}

export function renderNotes(asset: Asset): void {
  fillField(asset);
  showHint("");
}

/** Shows notes that were written elsewhere, unless the field holds words that the server doesn't have yet. */
export function refreshNotes(asset: Asset): void {
  if (byId<HTMLTextAreaElement>("model-notes")?.value === knownText) fillField(asset);
}

function fillField({ notes }: Asset): void {
  const field = byId<HTMLTextAreaElement>("model-notes");
  if (!field) return;
  if (field.value !== notes) field.value = notes ?? ""; // else the caret would move
  knownText = field.value;
}

/** Doesn't wait for the pause in typing any longer. */
export function saveNotesNow(): void {
  void saveNotes(changeNotes);
}

/** The page may also stay, when it was only asked whether it can go. */
function saveWithPage(): void {
  void saveNotes(sendWithPage);
}

async function saveNotes(send: (asset: Asset, notes: string) => Promise<unknown>): Promise<void> {
  if (!unsaved) return;
  const { asset, text, timer } = unsaved;
  clearTimeout(timer);
  unsaved = null;
  updateAssetRecord(asset, { notes: text }); // even if the server refuses, the text stays where it is seen
  const isOpen = () => detailApp.getCurrentModelId() === asset.id;
  const isShown = () => isOpen() && !unsaved;
  try {
    await send(asset, text);
    if (isOpen()) knownText = text;
  } catch (error) {
    if (isShown()) showHint(translate("settings.saveFailed"));
    showToast(errorMessage(error), "error");
    return;
  }
  if (isShown()) showHint(translate("detail.savedHint"), SAVED_HINT_MS);
}

function changeNotes(asset: Asset, notes: string): Promise<unknown> {
  return changeAsset(asset, () => ({ notes }));
}

/** Waits for no change before it, and the browser finishes the request even though the page is gone. */
function sendWithPage({ id }: Asset, notes: string): Promise<unknown> {
  const keepalive = notes.length < LONGEST_LAST_WORDS;
  return apiClient.patch(`/api/models/${encodeURIComponent(id)}`, { notes }, { keepalive });
}

function showHint(text: string, forMs?: number): void {
  clearTimeout(hintTimer);
  byId("notes-save-hint")?.replaceChildren(text);
  if (forMs) hintTimer = setTimeout(() => showHint(""), forMs);
}
