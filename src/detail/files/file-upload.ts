import { askBeforeLeaving } from "../../imports/runs/leaving-page.ts";
import { loadModelPreview } from "../../preview/viewer/viewer.ts";
import { apiClient } from "../../shell/api.ts";
import { downloadFileUrl } from "../../shell/assets/asset-addresses.ts";
import { normalizeExtension, viewable3dExtensions } from "../../shell/assets/format-registry.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { desktopBridge } from "../../shell/desktop-bridge.ts";
import { el } from "../../shell/element.ts";
import { hasNoAnswer, reportFailure } from "../../shell/failure-reason.ts";
import { translate } from "../../shell/i18n.ts";
import { showToast } from "../../shell/toast.ts";
import { detailApp, findDetailAsset, noteAddedFile, preferSlicerFile } from "../shown-asset.ts";

/** Larger ones take a while, in which the user would wonder and choose them again. */
const SLOW_FROM_BYTES = 50 * 1024 * 1024;

interface UploadAnswer {
  success?: boolean;
  localName?: string;
  /** Another asset holds the same content. */
  duplicate?: boolean;
  dupeOfName?: string;
}

/** Adds a 3D file to an asset and shows it there. */
async function uploadDetailFile(file: File, asset = openAsset()): Promise<void> {
  if (!asset) return;
  const isSlow = file.size >= SLOW_FROM_BYTES;
  if (isSlow) showToast(translate("detail.addingFileToast", file.name), "info", 0);
  const answer = await sendFile(asset.id, file).catch(reportFailedUpload);
  if (!answer) return;
  const { success, localName, duplicate, dupeOfName } = answer;
  if (success && localName) {
    if (isSlow) showToast(translate("detail.addedFileToast", file.name), "success");
    const isStillOpen = detailApp.getCurrentModelId() === asset.id;
    if (isStillOpen) preferSlicerFile(localName);
    noteAddedFile(asset.id, { name: file.name, downloaded: true, localName, size: file.size });
    if (isStillOpen) loadModelPreview(downloadFileUrl(asset, localName));
  } else if (duplicate) {
    showToast(translate("detail.uploadDuplicateToast", dupeOfName || translate("modal.none")), "error");
  } else {
    showToast(translate("detail.uploadFailedToast"), "error");
  }
}

async function sendFile(assetId: string, file: File): Promise<UploadAnswer> {
  // Requests of the desktop's window can't hold large files. What lies on no disk was made by a web page, and is small.
  const bridge = desktopBridge();
  if (bridge?.getPathForFile(file)) return bridge.uploadAssetFile<UploadAnswer>(assetId, file);
  const path = `/api/models/${encodeURIComponent(assetId)}/upload?filename=${encodeURIComponent(file.name)}`;
  return apiClient.postFile<UploadAnswer>(path, file);
}

/** Browsers don't tell a lost connection from a file that has changed or gone on the way. */
function reportFailedUpload(error: unknown): void {
  if (hasNoAnswer(error)) showToast(translate("detail.uploadFailedToast"), "error");
  else reportFailure(error);
}

/** The last card of the strip: it lets the user choose files. */
export function createAddCard(): HTMLElement {
  const card = el(
    "button",
    { type: "button", className: "file-card add", title: translate("detail.addFileTitle") },
    el("div", { className: "box" }, "+"),
    el("div", { className: "cut" }, translate("detail.addFile")),
  );
  card.addEventListener("click", chooseFiles);
  return card;
}

function chooseFiles(): void {
  const accept = [...viewable3dExtensions].map((extension) => `.${extension}`).join();
  const picker = el("input", { type: "file", multiple: true, accept });
  picker.addEventListener("change", () => void uploadAll(picker.files ?? []));
  picker.click();
}

/** Adds the 3D files among those that the user has dropped. */
export function uploadDroppedFiles(dropped: File[]): void {
  const models = dropped.filter(({ name }) => viewable3dExtensions.has(normalizeExtension(name)));
  const ignored = dropped.length - models.length;
  if (ignored > 0) showToast(translate("detail.ignoredNon3dToast", ignored), "error");
  void uploadAll(models);
}

/** One after another, so that the last one is shown in the end. The user may open another asset meanwhile. */
async function uploadAll(files: Iterable<File>): Promise<void> {
  const asset = openAsset();
  const mayLeave = askBeforeLeaving();
  try {
    for (const file of files) await uploadDetailFile(file, asset);
  } finally {
    mayLeave();
  }
}

function openAsset(): Asset | null {
  return findDetailAsset(detailApp.getCurrentModelId());
}
