import type { Database } from "better-sqlite3";
import type { AssetFileEntry } from "../../common/asset-file-entry.ts";
import { type ModelRow, parseArr } from "../db/asset-record.ts";
import { findFileToRead } from "../files/asset-files.ts";
import { storeMeasures } from "./asset-analyzer.ts";
import { runMeshJob } from "./mesh-jobs.ts";
import type { StlReport } from "./stl-geometry.ts";

interface Library {
  db: Database;
  DIRS: { downloads: string };
}

type MeasuredAsset = Pick<ModelRow, "id" | "name" | "files" | "folder">;
type Outcome = { report: StlReport; isStored: boolean } | "no_stl" | "file_missing";

/**
 * Measures the first STL file of an asset and keeps the result in its row, also when another file decides what the asset
 * shows: somebody has asked for this one. Null when there is no such asset.
 */
export async function analyzeModel({ db, DIRS }: Library, id: string): Promise<Outcome | null> {
  const asset = db
    .prepare<[string], MeasuredAsset>("SELECT id, name, files, folder FROM models WHERE id = ? AND deleted IS NOT 1")
    .get(id);
  return asset ? measure({ db, DIRS }, asset) : null;
}

/** The same for all assets outside the trash; those without a file to measure are passed over. */
export async function analyzeAllModels({ db, DIRS }: Library) {
  const assets = db
    .prepare<[], MeasuredAsset>("SELECT id, name, files, folder FROM models WHERE deleted IS NOT 1")
    .all();
  const results: ({ id: string; name: string } & StlReport)[] = [];
  let analyzed = 0;
  for (const asset of assets) {
    const outcome = await measure({ db, DIRS }, asset);
    if (typeof outcome === "string") continue;
    results.push({ id: asset.id, name: asset.name, ...outcome.report });
    if (outcome.isStored) analyzed++;
  }
  return { analyzed, results };
}

async function measure({ db, DIRS }: Library, asset: MeasuredAsset): Promise<Outcome> {
  const entry = parseArr<AssetFileEntry>(asset.files).find(({ localName }) => /\.stl$/i.test(localName ?? ""));
  if (!entry) return "no_stl";
  const path = findFileToRead(DIRS, asset, entry);
  if (!path) return "file_missing";
  // One file that takes too long must not cost the others their results.
  const report = await runMeshJob("parseSTLFile", path).catch(
    ({ message }: Error): StlReport => ({ valid: false, error: message }),
  );
  return { report, isStored: store(db, asset.id, report) };
}

/** Only binary files have a size that is worth keeping. */
function store(db: Database, id: string, report: StlReport): boolean {
  if (!report.valid || !report.dimensions) return false;
  storeMeasures(db, id, report);
  return true;
}
