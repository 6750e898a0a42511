import { read, utils, type WorkSheet } from "@e965/xlsx";
import { fetchBytes } from "../fetch-bytes.ts";

/** The first rows of a sheet as texts, in the form in which its program shows them. */
export interface Sheet {
  name: string;
  rows: string[][];
  /** Of the whole sheet. */
  rowCount: number;
}

export interface SheetTask {
  address: string;
  rowLimit: number;
}

/** The sheets, or the reason why there are none. */
export type SheetOutcome = { sheets: Sheet[] } | { error: string };

addEventListener("message", async ({ data }: MessageEvent<SheetTask>) => {
  const outcome = await readSheets(data).then(
    (sheets): SheetOutcome => ({ sheets }),
    (error): SheetOutcome => ({ error: String(error) }),
  );
  postMessage(outcome);
});

async function readSheets({ address, rowLimit }: SheetTask): Promise<Sheet[]> {
  const bytes = await fetchBytes(address);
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
