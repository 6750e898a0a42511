/*
 * Shows a file's text in a container and lets it be edited where the whole text is on display and
 * can be turned back into the file. An unsaved document for the same target comes first and spares
 * the fetch. The edit bar drives an Editing object, which swaps the text block for a textarea and
 * back.
 */
import { el } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { fetchBytes } from "../fetch-bytes.ts";
import type { DocumentOptions, MediaFile, SaveTarget } from "./document-options.ts";
import { createEditBar, type Editing, unsavedDocument } from "./edit-bar.ts";
import { decodeFileText, type EditableText, makeEditable } from "./file-text.ts";

const textPreviewCharLimit = 200_000;

export async function renderTextPreview(
  { url }: MediaFile,
  container: HTMLElement,
  { label, target, signal }: DocumentOptions,
): Promise<void> {
  try {
    container.append(unsavedDocument(target) ?? createTextPreview(await fetchBytes(url, signal), target));
    label?.replaceChildren(translate("viewer.textPreviewLabel"));
  } catch {
    // An aborted fetch lands here too, and then no hint is added.
    if (!signal.aborted)
      container.append(el("p", { className: "preview-hint" }, translate("viewer.textParseFailedHint")));
  }
}

/** Editing is offered only where it changes nothing else in the file. */
function createTextPreview(bytes: ArrayBuffer, target: SaveTarget | null): HTMLElement {
  const file = decodeFileText(bytes);
  // The byte order mark is dropped from the display only: makeEditable gets the file as it was
  // decoded.
  const text = file.text.replace(/^\uFEFF/, "");
  // Exactly 200,000 characters still count as whole; with one more the text is cut and can't be
  // edited.
  const isCut = text.length > textPreviewCharLimit;
  const block = el("pre", { className: "text-preview", tabIndex: 0 }, text.slice(0, textPreviewCharLimit));
  const editable = target && !isCut ? makeEditable(file) : null;
  return el(
    "div",
    { className: "document-preview" },
    block,
    isCut && el("p", { className: "hint" }, translate("viewer.textTruncated", textPreviewCharLimit)),
    target && editable && createEditBar(target, editText(block, editable)),
  );
}

function editText(block: HTMLElement, { shown, restore }: EditableText): Editing {
  let text = shown;
  const box = el("textarea", { className: "text-preview", spellcheck: false });
  return {
    begin() {
      box.value = text;
      block.replaceWith(box);
      box.focus();
    },
    read: () => restore(box.value),
    end(saved) {
      // Without a saved result the former text stays, and the next begin() starts from it again.
      if (saved !== undefined) text = box.value;
      block.textContent = text;
      box.replaceWith(block);
    },
  };
}
