import { el } from "../shell/element.ts";
import { translate } from "../shell/i18n.ts";
import { icon } from "../shell/icon-element.ts";
import type { DocumentOptions, MediaFile } from "./documents/document-options.ts";
import { createPdfPages } from "./documents/pdf-pages.ts";
import { renderSpreadsheetPreview } from "./documents/spreadsheet-preview.ts";
import { renderTextPreview } from "./documents/text-preview.ts";

/** Puts the content of a file into an element, and says in the label what it is. */
type RenderMedia = (file: MediaFile, container: HTMLElement, options: DocumentOptions) => unknown;

const RENDERERS: readonly [extensions: string, render: RenderMedia][] = [
  ["pdf", renderPdf],
  ["mp4 webm mov mkv avi m4v", renderVideo],
  ["mp3 wav ogg flac aac m4a", renderAudio],
  ["csv xlsx xls ods numbers", renderSpreadsheetPreview],
  ["txt", renderTextPreview],
];

/** Shows a document, a video or a sound; false for every other kind of file. */
export function renderMedia(file: MediaFile, container: HTMLElement, options: DocumentOptions): boolean {
  const [, render] = RENDERERS.find(([extensions]) => extensions.split(" ").includes(file.extension)) ?? [];
  render?.(file, container, options);
  return render !== undefined;
}

/** Stands in the place of what the page can't show. */
export function createNoPreviewHint(extension: string): HTMLElement {
  const text = translate("viewer.noBuiltinPreview", extension.toUpperCase());
  return el("p", { className: "preview-hint" }, icon("paperclip", 24), text);
}

async function renderPdf(
  { url, extension }: MediaFile,
  container: HTMLElement,
  { label, signal }: DocumentOptions,
): Promise<void> {
  label?.replaceChildren(translate("viewer.pdfPreviewLabel"));
  try {
    container.append(await createPdfPages(url, signal));
  } catch {
    if (!signal.aborted) showFailure(container, extension, label);
  }
}

function renderVideo({ url }: MediaFile, container: HTMLElement, { label }: DocumentOptions): void {
  label?.replaceChildren(translate("viewer.videoPreviewLabel"));
  const source = el("source", { src: url });
  const video = el("video", { controls: true }, source);
  // Browsers leave an empty player behind.
  source.addEventListener("error", () => {
    video.replaceWith(el("p", { className: "preview-hint" }, translate("viewer.videoNotSupported")));
  });
  container.append(video);
}

function renderAudio({ url, extension }: MediaFile, container: HTMLElement, { label }: DocumentOptions): void {
  label?.replaceChildren(translate("viewer.audioPreviewLabel"));
  const source = el("source", { src: url });
  source.addEventListener("error", () => showFailure(container, extension, label));
  container.append(icon("music", 24), el("audio", { controls: true }, source));
}

function showFailure(container: HTMLElement, extension: string, label?: HTMLElement | null): void {
  container.replaceChildren(createNoPreviewHint(extension));
  label?.replaceChildren();
}
