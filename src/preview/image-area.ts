import { byId, el, setHidden } from "../shell/element.ts";
import { translate } from "../shell/i18n.ts";

/*
 * The area over the 3D view in which pictures, media and documents are seen, and the text that stands there while
 * nothing is. It shows either one picture or one element of another kind.
 */

const HINT = "html.viewerPlaceholderHint";

/** Counts what was asked of the area: a picture that took its time must not cover what has come after it. */
let requests = 0;

export function isImageAreaShown(): boolean {
  return byId("viewer-img-preview")?.classList.contains("show") ?? false;
}

/**
 * The picture appears once it can be drawn, and only if nothing else was asked for and it is still wanted then; rejects
 * when it can't be read. The label says what it is, if need be.
 */
export async function showPicture(source: string, isWanted: () => boolean = () => true, label = ""): Promise<boolean> {
  const request = ++requests;
  removeMediaElement();
  // A new element: one that shows a picture already answers for that one in Firefox, though the next can't be read.
  const picture = el("img", { id: "viewer-thumb-img", alt: "", draggable: false, src: source });
  try {
    await picture.decode();
  } catch (error) {
    if (request === requests) throw error;
  }
  if (request !== requests || !isWanted()) return false;
  byId("viewer-thumb-img")?.replaceWith(picture);
  openImageArea(label);
  return true;
}

/** Shows an element in the place of the picture. */
export function showMediaElement(element: HTMLElement, label = ""): void {
  requests++;
  removeMediaElement();
  setHidden("viewer-thumb-img", true);
  element.classList.add("dynamic-media");
  byId("viewer-img-preview")?.append(element);
  openImageArea(label);
}

export function removeMediaElement(): void {
  for (const element of document.querySelectorAll("#viewer-img-preview .dynamic-media")) element.remove();
}

export function hideImageArea(): void {
  requests++;
  byId("viewer-img-preview")?.classList.remove("show");
}

/** Without a text of its own, the placeholder says what to do. */
export function showPlaceholder(text?: string): void {
  const placeholder = byId("viewer-placeholder");
  if (!placeholder) return;
  if (text === undefined) placeholder.dataset.i18n = HINT;
  else delete placeholder.dataset.i18n; // a change of the language would put the hint back
  placeholder.textContent = text ?? translate(HINT);
  placeholder.hidden = false;
}

export function hidePlaceholder(): void {
  setHidden("viewer-placeholder", true);
}

function openImageArea(label: string): void {
  hidePlaceholder();
  byId("viewer-thumb-label")?.replaceChildren(label);
  byId("viewer-img-preview")?.classList.add("show");
}
