import { el } from "../../shell/element.ts";
import { type CsvTable, changeCells, readCsv } from "./csv-table.ts";
import type { SaveTarget } from "./document-options.ts";
import { createEditBar, type Editing } from "./edit-bar.ts";
import { decodeFileText } from "./file-text.ts";
import { cellsOf, createSheetTable, spreadsheetPreviewRowLimit, textsOf } from "./sheet-table.ts";

/** A table that can be edited cell by cell, unless rows are missing or the file's encoding would change. */
export function createCsvPreview(bytes: ArrayBuffer, target: SaveTarget | null): HTMLElement {
  const { text, isUtf8 } = decodeFileText(bytes);
  const csv = readCsv(text, spreadsheetPreviewRowLimit);
  const { table, isCut, elements } = createSheetTable(
    csv.rows.map((row) => row.map((cell) => cell.text)),
    csv.rowCount,
  );
  const canBeEdited = target && isUtf8 && !isCut;
  const editBar = canBeEdited && createEditBar(target, editTable(table, csv));
  return el("div", { className: "document-preview" }, ...elements, editBar);
}

/** What is saved is always the file as it was read, with all changes since: read anew, it could get other columns. */
function editTable(table: HTMLTableElement, csv: CsvTable): Editing {
  const cells = cellsOf(table).flat();
  let textsBefore: string[] = [];
  table.addEventListener("keydown", goToNextRow);
  return {
    begin() {
      textsBefore = cells.map((cell) => cell.textContent);
      for (const cell of cells) cell.contentEditable = "plaintext-only";
      cells[0]?.focus();
    },
    read: () => changeCells(csv, textsOf(table)),
    end(saved) {
      if (saved === undefined) for (const [index, cell] of cells.entries()) cell.textContent = textsBefore[index]!;
      for (const cell of cells) cell.removeAttribute("contenteditable");
    },
  };

  /** As in every program for tables; a line break inside a cell is hardly ever meant. */
  function goToNextRow(event: KeyboardEvent): void {
    if (event.key !== "Enter" || event.isComposing) return;
    event.preventDefault();
    const cell = event.target as HTMLTableCellElement;
    table.rows[(cell.parentElement as HTMLTableRowElement).rowIndex + 1]?.cells[cell.cellIndex]?.focus();
  }
}
