import type { Database } from "better-sqlite3";
import { addNeighbourRecord, type ImportCatalog } from "../import-dedup-policy.ts";
import type { UnitAsset } from "./folder-unit-import.ts";

type NewAsset = Pick<UnitAsset, "stored" | "sizeBytes">;

/** For each folder import that is under way, the assets that others have brought in since it last caught up. */
const newsOfImports = new WeakMap<Database, Set<NewAsset[]>>();

export type ParallelImports = ReturnType<typeof joinParallelImports>;

/**
 * Lets the folder imports of a library hear of one another's assets: two folders may hold the same project, or one of them
 * the other, and each import was planned with what the library had before.
 */
export function joinParallelImports(db: Database) {
  const all = newsOfImports.get(db) ?? new Set();
  newsOfImports.set(db, all);
  const news: NewAsset[] = [];
  all.add(news);
  return { tell, catchUp, haveBrought, leave };

  function tell({ stored, sizeBytes }: NewAsset): void {
    if (stored.storageMode === "index") return; // it has no copies, and keeps none out
    for (const others of all) if (others !== news) others.push({ stored, sizeBytes });
  }

  /** Has the next units compared with what came in. */
  function catchUp(catalog: ImportCatalog): void {
    for (const { stored } of news.splice(0)) addNeighbourRecord(catalog, stored);
  }

  /**
   * Whether an asset has come in since that seems to hold the same. The first file alone would say so of each project in a
   * bundle that begins with its licence, and all of them would be copied again and again.
   */
  function haveBrought({ stored: { fileHash }, sizeBytes }: NewAsset): boolean {
    return Boolean(fileHash) && news.some((one) => one.stored.fileHash === fileHash && one.sizeBytes === sizeBytes);
  }

  function leave(): void {
    all.delete(news);
  }
}
