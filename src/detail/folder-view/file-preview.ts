import { renderMedia } from "../../preview/render-media.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { errorMessage, formatBytes } from "../../shell/display-values.ts";
import { byId, el, setHidden } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { icon } from "../../shell/icon-element.ts";
import type { FileModel } from "./file-model.ts";
import type { FolderItem } from "./folder-items.ts";

/** Whoever only clicks through the files doesn't wait for their models. */
const MODEL_AFTER_MS = 320;

let ending = new AbortController();

/** Shows a file and what is known of it in the right panel. */
export function showFilePreview(asset: Asset, item: FolderItem): void {
  endFilePreview();
  ending = new AbortController();
  byId("app-body")?.classList.add("rp-open");
  byId("selection-summary-view")?.classList.remove("active");
  showInPanel("file");
  if (item.type === "3d") showModelSoon(item, ending.signal);
  else showContent(asset, item, ending.signal);
}

/** Stops whatever is loading, playing or drawn. */
function endFilePreview(): void {
  ending.abort();
  byId("fdv-preview")?.replaceChildren();
  byId("fdv-info")?.replaceChildren();
}

/** Gives the right panel back to the assets. */
export function closeFilePanel(): void {
  endFilePreview();
  if (byId("file-detail-view")?.classList.contains("active")) showInPanel("asset");
}

function showInPanel(shown: "file" | "asset"): void {
  byId("file-detail-view")?.classList.toggle("active", shown === "file");
  setHidden("detail-view", shown === "file");
}

function showContent(asset: Asset, item: FolderItem, signal: AbortSignal): void {
  const { type, url, extension, name, file } = item;
  const content = el("div", { className: "dynamic-media" });
  byId("fdv-preview")?.replaceChildren(content);
  if (type === "image") {
    const picture = el("img", { src: url, alt: name });
    picture.addEventListener("error", () => (picture.style.opacity = "0.1"));
    content.append(picture);
    showFacts({ name, extension });
    return;
  }
  const relPath = file?.localName && [asset.folder, file.localName].filter(Boolean).join("/");
  const target = relPath ? { modelId: asset.id, relPath } : null;
  if (!renderMedia(item, content, { target, signal })) content.append(icon("file-text", 24));
  showFacts(item);
}

function showModelSoon(item: FolderItem, signal: AbortSignal): void {
  byId("fdv-info")?.replaceChildren(el("p", { className: "hint" }, translate("folderView.loading")));
  const starting = setTimeout(() => void showModel(item, signal), MODEL_AFTER_MS);
  signal.addEventListener("abort", () => clearTimeout(starting));
}

async function showModel(item: FolderItem, signal: AbortSignal): Promise<void> {
  try {
    const { showFile3dPreview } = await import("./file-scene.ts");
    showFacts(item, await showFile3dPreview(byId("fdv-preview")!, item, signal));
  } catch (error) {
    if (signal.aborted) return;
    console.warn(`[FolderView] ${item.name}:`, errorMessage(error));
    byId("fdv-info")?.replaceChildren(el("p", { className: "tone-danger" }, translate("folderView.loadFailed")));
  }
}

function showFacts(
  { name, extension, file }: Pick<FolderItem, "name" | "extension" | "file">,
  model?: FileModel,
): void {
  const size = file?.size && formatBytes(file.size);
  const facts = [
    [translate("folderView.fileNameLabel"), name],
    [translate("folderView.formatLabel"), extension.toUpperCase()],
    ...(size ? [[translate("folderView.sizeLabel"), size]] : []),
    ...(model ? [["W × D × H", dimensionsOf(model)]] : []),
  ] as [string, string][];
  const rows = facts.flatMap(([label, value]) => [el("dt", {}, label), el("dd", { title: value }, value)]);
  byId("fdv-info")?.replaceChildren(el("dl", { className: "facts-grid num" }, ...rows));
}

/** The height is measured along the axis that points up. */
function dimensionsOf({ size: { x, y, z }, up }: FileModel): string {
  const [depth, height] = up === "z" ? [y, z] : [z, y];
  return `${[x, depth, height].map((mm) => mm.toFixed(1)).join(" × ")} mm`;
}
