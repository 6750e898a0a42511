import { read, utils, type WorkSheet } from "@e965/xlsx";

/** The first rows of a sheet as texts, in the form in which its program shows them. */
export interface Sheet {
  name: string;
  rows: string[][];
  /** Of the whole sheet. */
  rowCount: number;
}

export interface SheetTask {
  /** A worker of the desktop window can't fetch them itself. */
  bytes: ArrayBuffer;
  rowLimit: number;
}

/** The sheets, or the reason why there are none. */
export type SheetOutcome = { sheets: Sheet[] } | { error: string };

addEventListener("message", ({ data }: MessageEvent<SheetTask>) => postMessage(outcomeOf(data)));

function outcomeOf(task: SheetTask): SheetOutcome {
  try {
    return { sheets: readSheets(task) };
  } catch (error) {
    return { error: String(error) };
  }
}

function readSheets({ bytes, rowLimit }: SheetTask): Sheet[] {
  // One row more tells whether there are more. The rest, which can be very long, isn't read.
  const { SheetNames, Sheets } = read(bytes, { type: "array", sheetRows: rowLimit + 1 });
  return SheetNames.map((name) => readSheet(name, Sheets[name]!, rowLimit));
}

function readSheet(name: string, sheet: WorkSheet, rowLimit: number): Sheet {
  const rows = utils.sheet_to_json<string[]>(sheet, { header: 1, raw: false, defval: "" });
  return { name, rows: rows.slice(0, rowLimit), rowCount: rows.length > rowLimit ? countRows(sheet) : rows.length };
}

function countRows(sheet: WorkSheet): number {
  const { s: first, e: last } = utils.decode_range(sheet["!fullref"] ?? sheet["!ref"]);
  return last.r - first.r + 1;
}
