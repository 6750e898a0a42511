import { ApiError, apiClient } from "../../shell/api.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { byId } from "../../shell/element.ts";
import { hasNoAnswer, reportFailure } from "../../shell/failure-reason.ts";
import { translate } from "../../shell/i18n.ts";
import { detailApp, findDetailAsset, updateAssetRecord } from "../shown-asset.ts";
import { changeAsset } from "./asset-changes.ts";

const PAUSE_MS = 800;
const RETRY_MS = 3000;
const SAVED_HINT_MS = 2000;
/** A browser takes no more than 64 KiB from a page that goes. */
const LONGEST_LAST_WORDS = 20_000;

interface TypedNotes {
  asset: Asset;
  text: string;
  /** Changes of one asset wait for each other before they are sent. */
  state?: "waiting" | "sent";
  /** The server couldn't store what was typed here, and the user knows. */
  hasFailed?: boolean;
}

/** What was typed and isn't stored yet, by the asset that it belongs to: the panel may show another one by then. */
const unsaved = new Map<string, TypedNotes>();
let saveTimer: ReturnType<typeof setTimeout> | undefined;
/** The field's text as the server last had it. */
let knownText = "";
let hintTimer: ReturnType<typeof setTimeout> | undefined;

export function bindAssetNotes(): void {
  const field = byId<HTMLTextAreaElement>("model-notes");
  field?.addEventListener("input", () => {
    const asset = findDetailAsset(detailApp.getCurrentModelId());
    if (!asset) return;
    unsaved.set(asset.id, { asset, text: field.value, hasFailed: unsaved.get(asset.id)?.hasFailed });
    saveNotesIn(PAUSE_MS);
    showHint(translate("detail.editingHint"));
  });
  // The desktop's server no longer knows a page that goes, and not every browser asks it before.
  window.addEventListener("beforeunload", (event) => {
    if ([...unsaved.values()].some(({ hasFailed }) => hasFailed)) event.preventDefault();
    saveWithPage();
  });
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

function fillField(asset: Asset): void {
  const field = byId<HTMLTextAreaElement>("model-notes");
  if (!field) return;
  const notes = unsaved.get(asset.id)?.text ?? asset.notes ?? "";
  if (field.value !== notes) field.value = notes; // else the caret would move
  knownText = field.value;
}

/** Doesn't wait for the pause in typing any longer. */
export function saveNotesNow(): void {
  clearTimeout(saveTimer);
  for (const typed of unsaved.values()) if (!typed.state) void store(typed, changeNotes);
}

/** Also what still waits. The page may stay, too, when it was only asked whether it can go. */
function saveWithPage(): void {
  for (const typed of unsaved.values()) if (typed.state !== "sent") void store(typed, sendWithPage);
}

function saveNotesIn(delayMs: number): void {
  clearTimeout(saveTimer);
  saveTimer = setTimeout(saveNotesNow, delayMs);
}

async function store(typed: TypedNotes, send: typeof changeNotes): Promise<void> {
  const { asset, text, hasFailed } = typed;
  typed.state = "waiting";
  updateAssetRecord(asset, { notes: text }); // even if the server refuses, the text stays where it is seen
  const isOpen = () => detailApp.getCurrentModelId() === asset.id;
  const isNewest = () => unsaved.get(asset.id) === typed;
  try {
    await send(typed);
    if (isOpen()) knownText = text;
    if (isOpen() && isNewest()) showHint(translate("detail.savedHint"), SAVED_HINT_MS);
  } catch (error) {
    if (isOpen() && isNewest()) showHint(translate("settings.saveFailed"));
    if (!hasFailed) reportFailure(error);
    if (!isAssetGone(error)) {
      Object.assign(typed, { state: undefined, hasFailed: true });
      if (isServerAway(error)) saveNotesIn(RETRY_MS); // else they go with the next ones, or with the page
      return;
    }
  }
  if (isNewest()) unsaved.delete(asset.id);
}

function isAssetGone(error: unknown): boolean {
  return error instanceof ApiError && error.status === 404;
}

/** It doesn't run, or it was started anew and this browser has to be let in again. */
function isServerAway(error: unknown): boolean {
  return hasNoAnswer(error) || (error instanceof ApiError && error.status === 401);
}

function changeNotes(typed: TypedNotes): Promise<unknown> {
  return changeAsset(typed.asset, () => {
    typed.state = "sent";
    return { notes: typed.text };
  });
}

/** Waits for no change before it, and the browser finishes the request even though the page is gone. */
function sendWithPage(typed: TypedNotes): Promise<unknown> {
  typed.state = "sent";
  const keepalive = typed.text.length < LONGEST_LAST_WORDS;
  return apiClient.patch(`/api/models/${encodeURIComponent(typed.asset.id)}`, { notes: typed.text }, { keepalive });
}

function showHint(text: string, forMs?: number): void {
  clearTimeout(hintTimer);
  byId("notes-save-hint")?.replaceChildren(text);
  if (forMs) hintTimer = setTimeout(() => showHint(""), forMs);
}
