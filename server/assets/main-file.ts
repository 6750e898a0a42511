import { relative, resolve, sep } from "node:path";
import type { Database } from "better-sqlite3";
import { mainEntry } from "../../common/main-file.ts";
import type { ModelRow } from "../db/asset-record.ts";
import { prepared } from "../db/prepared.ts";
import { isWithin } from "../files/contained-path.ts";
import { pathOfEntry, readEntries } from "./places/asset-places.ts";

interface Library {
  db: Database;
  DIRS: { downloads: string };
}

/** The path of the file that decides what an asset shows, whether or not it is there; null when nothing lies on disk. */
export function findMainPath(
  { DIRS }: Pick<Library, "DIRS">,
  asset: Pick<ModelRow, "folder" | "files">,
): string | null {
  const main = mainEntry(readEntries(asset.files));
  return main ? pathOfEntry(DIRS, asset.folder, main) : null;
}

/** The same of the asset as it is at this moment. */
export function readMainPath(library: Library, assetId: string): string | null {
  const findPlaces = prepared<[string], Pick<ModelRow, "folder" | "files">>(
    library.db,
    "SELECT folder, files FROM models WHERE id = ?",
  );
  const asset = findPlaces.get(assetId);
  return asset ? findMainPath(library, asset) : null;
}

export function isMainFile({
  modelId,
  filePath,
  ...library
}: Library & { modelId: string; filePath: string }): boolean {
  return readMainPath(library, modelId) === resolve(filePath);
}

/**
 * Where an asset's main file lies of which somebody has noted the whole path: the library or its storage folder may have
 * been moved since. Any other path stays as it is.
 */
export function followMovedFile({
  modelId,
  filePath,
  ...library
}: Library & { modelId: string; filePath: string }): string {
  const { downloads } = library.DIRS;
  if (isWithin(downloads, filePath)) return filePath;
  const main = readMainPath(library, modelId);
  return main && filePath.endsWith(sep + relative(downloads, main)) ? main : filePath;
}
