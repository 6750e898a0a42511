import { randomUUID } from "node:crypto";
import type { Database } from "better-sqlite3";
import type { EventActor } from "../../common/asset-events.ts";
import { type ModelRow, type PrintRecord, parseArr } from "../db/asset-record.ts";
import { type ChangeServices, recordAssetChange } from "./asset-change.ts";

type Print = Omit<PrintRecord, "id" | "date">;

type Library = ChangeServices & { db: Database };

/** Notes that an asset was printed; null for an asset that is gone or in the trash. */
export function logPrint(library: Library, assetId: string, print: Print, actor?: EventActor) {
  const before = readPrints(library.db, assetId);
  if (!before) return null;
  const date = new Date().toISOString();
  const after = {
    // Prints from before there was a history count too.
    printCount: before.printCount + 1,
    lastPrintedAt: date,
    printHistory: [{ id: randomUUID(), date, ...print }, ...before.printHistory],
  };
  writePrints(library.db, assetId, after);
  const { material, grams, file } = print;
  recordAssetChange(library, {
    actor,
    id: assetId,
    before,
    after,
    sidecarsOf: [assetId],
    workedOn: [assetId],
    pluginAudit: { operation: "PRINT_LOG", metadata: { material, grams, file } },
  });
  return after;
}

/** Takes a print out of the history, and counts what is left; null for an asset that is gone or in the trash. */
export function removePrint(library: Library, assetId: string, printId: string, actor?: EventActor) {
  const before = readPrints(library.db, assetId);
  if (!before) return null;
  const printHistory = before.printHistory.filter((print) => print.id !== printId);
  const after = { printCount: printHistory.length, lastPrintedAt: printHistory[0]?.date ?? null, printHistory };
  writePrints(library.db, assetId, after);
  recordAssetChange(library, {
    actor,
    id: assetId,
    before: { printHistory: before.printHistory },
    after,
    sidecarsOf: [assetId],
    workedOn: [assetId],
    pluginAudit: { operation: "DELETE_PRINT_LOG", metadata: { printId } },
  });
  return after;
}

interface Prints {
  printCount: number;
  printHistory: PrintRecord[];
}

function readPrints(db: Database, assetId: string): Prints | null {
  const row = db
    .prepare<[string], Pick<ModelRow, "printCount" | "printHistory">>(
      "SELECT printCount, printHistory FROM models WHERE id = ? AND deleted = 0",
    )
    .get(assetId);
  return row ? { printCount: row.printCount ?? 0, printHistory: parseArr(row.printHistory) } : null;
}

function writePrints(db: Database, id: string, prints: Prints & { lastPrintedAt: string | null }): void {
  db.prepare(`
    UPDATE models SET printCount = @printCount, lastPrintedAt = @lastPrintedAt, printHistory = @printHistory
    WHERE id = @id
  `).run({ ...prints, printHistory: JSON.stringify(prints.printHistory), id });
}
