import { readTags } from "../../shell/assets/typed-tags.ts";
import { byId, setText } from "../../shell/element.ts";
import { reportFailure } from "../../shell/failure-reason.ts";
import { translate } from "../../shell/i18n.ts";
import { classifyLocalSources, describeLocalSources, isProductPackFile, withoutJunk } from "../chosen-files.ts";
import { holdsFolder, importDroppedItems } from "../dropped-items.ts";
import { dialogState, endTurns } from "./dialog-state.ts";
import { dropPreparedImports } from "./held-tickets.ts";

/** Every file type that can be chosen, as the document's file input lists them. */
let acceptedImportExtensions = "";

export function initUploadPane(): void {
  const fileInput = uploadFileInput();
  const pane = byId("import-upload-pane");
  const area = byId("upload-area");
  if (!fileInput || !pane || !area) return;
  acceptedImportExtensions = fileInput.accept;
  area.addEventListener("click", () => fileInput.click());
  fileInput.addEventListener("change", () => chooseFiles([...(fileInput.files ?? [])]));

  // The whole pane takes files: nobody should have to hit the area.
  pane.addEventListener("dragover", (event) => {
    if (!event.dataTransfer?.types.includes("Files")) return;
    event.preventDefault();
    area.classList.add("dragover");
  });
  pane.addEventListener("dragleave", ({ relatedTarget }) => {
    if (!pane.contains(relatedTarget as Node | null)) area.classList.remove("dragover");
  });
  pane.addEventListener("drop", (event) => {
    area.classList.remove("dragover");
    const dropped = event.dataTransfer;
    if (!dropped?.types.includes("Files")) return;
    event.preventDefault();
    if (holdsFolder(dropped)) importDroppedItems(dropped, dialogState.target).catch(reportFailure);
    else chooseFiles([...dropped.files]);
  });
}

function chooseFiles(files: File[]): void {
  setUploadFiles(files);
  byId("upload-review-btn")?.focus(); // Enter goes on from here
}

/** Opens the file picker for files of one kind. */
export function pickUploadFiles(kind: "files" | "productpack"): void {
  const fileInput = uploadFileInput();
  if (!fileInput) return;
  fileInput.value = ""; // else choosing the same file again would change nothing
  fileInput.accept = kind === "productpack" ? ".productpack" : acceptedImportExtensions;
  fileInput.click();
}

/** Puts these files in the place of those that were chosen before, whose plan isn't wanted any more. */
export function setUploadFiles(chosen: readonly File[]): void {
  endTurns();
  dropPreparedImports();
  dialogState.duplicateDecisions = {};
  showSelection(withoutJunk(chosen));
  showUploadStatus(describeSelection(dialogState.uploadFiles));
}

/** Empties the selection once it has been imported. Meanwhile the dialog may be busy with something else. */
export function forgetUploadFiles(): void {
  showSelection([]);
  showUploadStatus("");
}

function showSelection(files: File[]): void {
  dialogState.uploadFiles = files;
  showUploadDetection(files);
  const name = byId<HTMLInputElement>("upload-name-input");
  if (name) name.value = files[0]?.name.replace(/\.\w+$/, "") ?? "";
  markUploadReady();
}

export function showUploadStatus(text: string): void {
  setText("upload-status", text);
}

/** Allows or refuses a review, depending on whether there is anything to look at. */
export function markUploadReady(isBusy = false): void {
  const review = byId<HTMLButtonElement>("upload-review-btn");
  if (!review) return;
  review.disabled = isBusy || dialogState.uploadFiles.length === 0;
  review.ariaBusy = String(isBusy);
}

export function readUploadForm(): { name: string; tags: string[] } {
  const textOf = (id: string) => byId<HTMLInputElement>(id)?.value.trim() ?? "";
  return { name: textOf("upload-name-input") || "Unnamed", tags: readTags(textOf("upload-tags-input")) };
}

function showUploadDetection(files: readonly File[]): void {
  const line = byId("upload-detection");
  if (!line) return;
  const summary = classifyLocalSources(files);
  line.hidden = summary.kind === "empty";
  if (line.hidden) return;
  line.dataset.state = summary.kind;
  line.textContent = `${translate("importDetection.recognized")} ${describeLocalSources(summary)}`;
}

function describeSelection(files: readonly File[]): string {
  const productPacks = files.filter(isProductPackFile).length;
  return productPacks > 0
    ? translate("modal.selectedProductPackFilesCount", productPacks, files.length - productPacks)
    : translate("modal.selectedFilesCount", files.length);
}

function uploadFileInput(): HTMLInputElement | null {
  return byId<HTMLInputElement>("upload-file-input");
}
