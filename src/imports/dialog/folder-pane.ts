import { desktopBridge } from "../../shell/desktop-bridge.ts";
import { byId, setHidden } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { createLateAnswerGuard } from "../../shell/late-answers.ts";
import {
  classifyFolders,
  describeFailedRecognition,
  describeRecognition,
  type FolderSourceSummary,
} from "../folder-sources.ts";
import { dialogState } from "./dialog-state.ts";

const DETECTION_DELAY_MS = 300;

const detections = createLateAnswerGuard();
let detectionTimer: ReturnType<typeof setTimeout> | undefined;

export function initFolderPane(): void {
  folderInput()?.addEventListener("input", () => {
    Object.assign(dialogState, { duplicateDecisions: {}, grouping: "auto" }); // they were meant for other folders
    if (chosenFolders().length === 0) dialogState.mixedFiles = []; // an emptied field begins anew
    if (!dialogState.isRunning) forgetFolderReceipt(); // what stands there is about other folders
    recogniseSoon();
  });
}

// ---------- the folders ----------

/** One path a line, each once. A path that was copied in the file manager may stand in quotation marks. */
export function readPathLines(text: string): string[] {
  const paths = text.split("\n").map((line) => line.trim().replace(/^"(.*)"$/, "$1"));
  return [...new Set(paths)].filter((path) => path !== "");
}

export function chosenFolders(): string[] {
  return readPathLines(folderInput()?.value ?? "");
}

export function setChosenFolders(paths: readonly string[]): void {
  const input = folderInput();
  if (input) input.value = paths.join("\n");
}

export function isIncrementalMode(): boolean {
  return byId<HTMLInputElement>("import-incremental-input")?.checked ?? false;
}

/** The same as typing them: what they are gets recognised. */
export function enterFolders(paths: readonly string[]): void {
  setChosenFolders(paths);
  folderInput()?.dispatchEvent(new Event("input", { bubbles: true }));
}

/** Lets the user choose folders. Without the desktop there is no picker: their paths are typed then. */
export async function chooseImportFolders(): Promise<void> {
  if (!hasFolderPicker()) {
    folderInput()?.focus();
    folderInput()?.select();
    return;
  }
  try {
    const paths = await desktopBridge()!.showMultiFolderDialog();
    if (paths.length > 0) enterFolders(paths);
  } catch {
    // This system shows no picker: the field takes a path.
    showFolderProgress(translate("settings.enterFolderPath"));
    folderInput()?.focus();
  }
}

export function hasFolderPicker(): boolean {
  return Boolean(desktopBridge()?.showMultiFolderDialog);
}

// ---------- what was recognised ----------

export function showFolderSources(summary: FolderSourceSummary): void {
  showEagleNotice(summary);
  showFolderDetection(summary.kind, describeRecognition(summary));
}

export function showFolderDetection(state: string, text: string): void {
  clearTimeout(detectionTimer);
  detections.forget(); // what is said now is newer than any answer on its way
  const line = byId("import-folder-detection");
  if (!line) return;
  line.hidden = text === "";
  line.dataset.state = state;
  line.textContent = text;
}

/** An Eagle library is only copied, and always as a whole. */
export function showEagleNotice(summary: FolderSourceSummary | null): void {
  setHidden("eagle-notice", !summary?.eagleLibraries);
  setHidden("import-incremental-row", summary?.kind === "eagle-library");
}

function recogniseSoon(): void {
  const paths = chosenFolders();
  if (paths.length === 0) {
    showFolderDetection("empty", "");
    return;
  }
  showFolderDetection("checking", translate("importDetection.checking"));
  detectionTimer = setTimeout(() => void detectFolderSources(paths), DETECTION_DELAY_MS);
}

async function detectFolderSources(paths: string[]): Promise<void> {
  const isCurrent = detections.ask();
  try {
    const summary = await classifyFolders(paths);
    if (isCurrent()) showFolderSources(summary);
  } catch (error) {
    if (isCurrent()) showFolderDetection("invalid", describeFailedRecognition(error));
  }
}

// ---------- the import ----------

export type ProgressTone = "ok" | "warn" | "danger";

export function showFolderProgress(text: string, tone?: ProgressTone): void {
  const line = byId("import-progress");
  if (!line) return;
  line.textContent = text;
  line.className = tone ? `num tone-${tone}` : "num";
}

export function showFolderReceipt(receipt: HTMLElement[]): void {
  byId("import-results")?.replaceChildren(...receipt);
  const isDone = receipt.length > 0;
  const close = byId("import-folder-cancel-btn");
  if (close) setLabel(close, isDone ? "common.close" : "common.cancel"); // an import that is done stays
  // "Review Import" would begin the same import again: it isn't what comes next.
  close?.classList.toggle("btn-primary", isDone);
  byId("import-folder-review-btn")?.classList.toggle("btn-primary", !isDone);
}

export function forgetFolderReceipt(): void {
  showAccompanyingFiles();
  showFolderReceipt([]);
}

/** Files that were dropped with the folders have no field of their own, but come along. */
export function showAccompanyingFiles(): void {
  const { length } = dialogState.mixedFiles;
  showFolderProgress(length > 0 ? translate("modal.selectedFilesCount", length) : "");
}

/** While folders are looked at or imported, no other review can begin. */
export function markFolderReview(state: "ready" | "busy" | "scanning"): void {
  const review = byId<HTMLButtonElement>("import-folder-review-btn");
  if (!review) return;
  review.disabled = state !== "ready";
  review.ariaBusy = String(state !== "ready");
  setLabel(review, state === "scanning" ? "settings.scanning" : "importPreflight.reviewBtn");
}

export function showStopButton(state: "hidden" | "ready" | "stopping"): void {
  const stop = byId<HTMLButtonElement>("import-stop-btn");
  if (!stop) return;
  stop.hidden = state === "hidden";
  stop.disabled = state === "stopping";
  stop.ariaBusy = String(state === "stopping");
  setLabel(stop, state === "stopping" ? "settings.stopping" : "html.stopImportBtn");
}

type Label =
  | "settings.scanning"
  | "importPreflight.reviewBtn"
  | "settings.stopping"
  | "html.stopImportBtn"
  | "common.close"
  | "common.cancel";

/** The key stays with the button, so that a change of the language keeps its present text. */
function setLabel(button: HTMLElement, key: Label): void {
  button.dataset.i18n = key;
  button.textContent = translate(key);
}

function folderInput(): HTMLTextAreaElement | null {
  return byId<HTMLTextAreaElement>("import-folder-input");
}
