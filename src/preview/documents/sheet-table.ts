import { el } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";

/** Longer sheets are cut, and can't be edited then. */
export const spreadsheetPreviewRowLimit = 500;

/** The first rows of a sheet, under the first one as their header; and a note when there are more. */
export function createSheetTable(rows: readonly (readonly string[])[], rowCount: number) {
  const shown = rows.slice(0, spreadsheetPreviewRowLimit);
  const columnCount = Math.max(0, ...shown.map((row) => row.length));
  const table = el("table");
  shown.forEach((row, index) => {
    const name = index === 0 ? "th" : "td";
    table.append(el("tr", {}, ...Array.from({ length: columnCount }, (_, column) => el(name, {}, row[column]))));
  });
  const isCut = rowCount > shown.length;
  const note = isCut && translate("viewer.spreadsheetTruncated", spreadsheetPreviewRowLimit, rowCount);
  const elements = [el("div", { className: "sheet-preview", tabIndex: 0 }, table)];
  return { table, isCut, elements: note ? [...elements, el("p", { className: "hint" }, note)] : elements };
}

export function cellsOf(table: HTMLTableElement): HTMLElement[][] {
  return [...table.rows].map((row) => [...row.cells]);
}

export function textsOf(table: HTMLTableElement): string[][] {
  return cellsOf(table).map((row) => row.map((cell) => cell.textContent));
}
