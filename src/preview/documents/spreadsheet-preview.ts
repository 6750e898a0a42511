import { el } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { fetchBytes } from "../fetch-bytes.ts";
import { createCsvPreview } from "./csv-preview.ts";
import type { DocumentOptions, MediaFile } from "./document-options.ts";
import { unsavedDocument } from "./edit-bar.ts";
import { readSheets, type Sheet } from "./read-sheets.ts";
import { createSheetTable, spreadsheetPreviewRowLimit } from "./sheet-table.ts";

/** Shows the sheets of a workbook, or a CSV file, which can be edited. */
export async function renderSpreadsheetPreview(
  { url, extension }: MediaFile,
  container: HTMLElement,
  { label, target, signal }: DocumentOptions,
): Promise<void> {
  if (extension === "numbers") {
    showHint("viewer.numbersNotSupportedHint");
    return;
  }
  try {
    const preview =
      extension === "csv"
        ? (unsavedDocument(target) ?? createCsvPreview(await fetchBytes(url, signal), target))
        : createWorkbookPreview(await readSheets(url, spreadsheetPreviewRowLimit, signal));
    container.append(preview);
    label?.replaceChildren(translate("viewer.spreadsheetPreviewLabel", extension.toUpperCase()));
  } catch {
    if (!signal.aborted) showHint("viewer.spreadsheetParseFailedHint");
  }

  function showHint(text: "viewer.numbersNotSupportedHint" | "viewer.spreadsheetParseFailedHint"): void {
    container.append(el("p", { className: "preview-hint" }, translate(text)));
    label?.replaceChildren();
  }
}

function createWorkbookPreview(sheets: readonly Sheet[]): HTMLElement {
  if (sheets.length === 0) throw new Error("no sheets found");
  const preview = el("div", { className: "document-preview" });
  const tabs = sheets.map((sheet) => {
    const tab = el("button", { type: "button" }, sheet.name);
    tab.addEventListener("click", () => show(sheet));
    return tab;
  });
  const tabRow = sheets.length > 1 ? [el("div", { className: "segment" }, ...tabs)] : [];
  preview.append(...tabRow);
  show(sheets[0]!);
  return preview;

  function show(sheet: Sheet): void {
    tabs.forEach((tab, index) => {
      tab.classList.toggle("active", sheets[index] === sheet);
      tab.setAttribute("aria-pressed", String(sheets[index] === sheet));
    });
    // The tabs stay where they are, and keep the focus.
    while (preview.lastElementChild && preview.lastElementChild !== tabRow[0]) preview.lastElementChild.remove();
    preview.append(...createSheetTable(sheet.rows, sheet.rowCount).elements);
  }
}
