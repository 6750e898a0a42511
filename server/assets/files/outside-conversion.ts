import { closeSync, openSync, statSync } from "node:fs";
import { basename, dirname, join, relative } from "node:path";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { Failure } from "../../../common/failure.ts";
import type { ThinAssetRecord } from "../../db/asset-record.ts";
import { findFileToRead, placeNewFile } from "../../files/asset-files.ts";
import { isWithin } from "../../files/contained-path.ts";
import { syncContent } from "../../files/disk-sync.ts";
import { freeNameWithUnderscore } from "../../files/free-name.ts";
import { removeWhenFree } from "../../files/held-files.ts";
import { isPathTaken } from "../../files/import-atomic-writer.ts";
import { type OutsideConverter, runOutsideConverter } from "../../previews/converters/outside-converters.ts";
import { noteFile } from "../unfinished-notes.ts";
import type { FileServices } from "./new-file.ts";

const noSuchModel = () => new Failure(404, "Model not found");

/**
 * Has a program of the user's convert the first file of an asset that it can read, and adds the result to the asset.
 * Answers the new file's name in the downloads folder.
 */
export async function convertAssetFile(
  services: FileServices,
  assetId: string,
  converter: OutsideConverter,
  actorId: string,
): Promise<string> {
  const asset = services.getModelById(assetId);
  if (!asset) throw noSuchModel();
  const source = findSource(services, asset, converter);
  const folder = outputFolder(services, asset, source);
  const output = join(folder, reserveName(folder, basename(source).slice(0, -converter.from.length) + converter.to));
  const dropNote = noteFile(services.DIRS, output);
  try {
    await runOutsideConverter(converter, source, output).catch((error) => {
      throw new Failure(502, error.message);
    });
    if (!hasContent(output)) throw new Failure(500, converter.outputMissing);
    await syncContent([output]);
    return addOutput(services, assetId, output, actorId);
  } catch (error) {
    removeWhenFree(output);
    throw error;
  } finally {
    dropNote();
  }
}

function findSource({ DIRS }: FileServices, asset: ThinAssetRecord, { from, sourceMissing }: OutsideConverter): string {
  const entry = asset.files.find(({ localName, name }) => (localName || name || "").toLowerCase().endsWith(from));
  if (!entry) throw new Failure(400, `This asset has no ${from} file`);
  const path = findFileToRead(DIRS, asset, entry);
  if (!path) throw new Failure(404, sourceMissing);
  return path;
}

/** Beside the source, unless that lies in a folder of the user's own: nothing is written there. */
function outputFolder({ DIRS }: FileServices, asset: ThinAssetRecord, source: string): string {
  return isWithin(DIRS.downloads, source) ? dirname(source) : dirname(placeNewFile(DIRS, asset, basename(source)).path);
}

/** Takes the first free name with an empty file, so that nobody else gets it while the program runs. */
function reserveName(folder: string, name: string): string {
  return freeNameWithUnderscore(name, (candidate) => {
    const path = join(folder, candidate);
    if (isPathTaken(path)) return true;
    try {
      closeSync(openSync(path, "wx"));
      return false;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
      return true;
    }
  });
}

function hasContent(path: string): boolean {
  return (statSync(path, { throwIfNoEntry: false })?.size ?? 0) > 0;
}

/** The asset may have changed while the program ran, so it is read again. */
function addOutput(
  { db, DIRS, getModelById, syncModelFile }: FileServices,
  id: string,
  output: string,
  actorId: string,
) {
  const rowLocalName = relative(DIRS.downloads, output);
  db.transaction(() => {
    const asset = getModelById(id);
    if (!asset) throw noSuchModel();
    const ownFolder = dirname(placeNewFile(DIRS, asset, basename(output)).path);
    const localName = isWithin(ownFolder, output) ? relative(ownFolder, output) : rowLocalName;
    const entry: AssetFileEntry = { name: localName, localName, size: statSync(output).size, downloaded: true };
    db.prepare("UPDATE models SET files = ? WHERE id = ?").run(JSON.stringify([...asset.files, entry]), id);
    syncModelFile(id, { ...entry, localName: rowLocalName }, actorId);
  }).immediate();
  return rowLocalName;
}
