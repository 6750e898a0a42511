import type { Database } from "better-sqlite3";
import { watchNewcomers } from "../../assets/newcomers.ts";
import { addNeighbourRecord, type CatalogRow, type ImportCatalog } from "../import-dedup-policy.ts";
import { recordFiles } from "./verified-content-match.ts";

export type ParallelImports = ReturnType<typeof watchParallelImports>;

/**
 * Lets a folder import hear of what comes in beside it, from other folders as from uploads and downloads: they may hold the
 * same, and the import was planned with what the library had before.
 */
export function watchParallelImports(db: Database) {
  const newcomers = watchNewcomers(db);
  const news: (CatalogRow & { sizeBytes: number })[] = [];
  return { catchUp, haveBrought, storeOwn };

  function hear(): void {
    for (const asset of newcomers.read()) news.push({ ...asset, sizeBytes: measure(asset) });
  }

  /** Has the next units compared with what came in. */
  function catchUp(catalog: ImportCatalog): void {
    hear();
    for (const asset of news.splice(0)) addNeighbourRecord(catalog, asset);
  }

  /**
   * Whether an asset has come in since that seems to hold the same. The first file alone would say so of each project in a
   * bundle that begins with its licence, and all of them would be copied again and again.
   */
  function haveBrought(asset: CatalogRow): boolean {
    hear();
    const alike = news.filter(({ fileHash }) => fileHash && fileHash === asset.fileHash);
    if (alike.length === 0) return false;
    const ownSizeBytes = measure(asset);
    return alike.some(({ sizeBytes }) => sizeBytes === ownSizeBytes);
  }

  /** What the import stores itself is no news to it. */
  function storeOwn<Result>(store: () => Result): Result {
    hear();
    const result = store();
    newcomers.passOver();
    return result;
  }
}

/** What an asset's files take. An upload doesn't list the members of an archive. */
function measure({ files }: CatalogRow): number {
  const stored = recordFiles({ files: files ?? "" }).filter(({ archivePath }) => !archivePath);
  return stored.reduce((sum, { size }) => sum + Number(size), 0);
}
