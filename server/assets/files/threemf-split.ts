import { randomUUID } from "node:crypto";
import { writeFileSync } from "node:fs";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { Failure } from "../../../common/failure.ts";
import type { ThinAssetRecord } from "../../db/asset-record.ts";
import type { WriteMetadata } from "../../db/metadata-sidecar.ts";
import { findFileToRead, placeNewFile } from "../../files/asset-files.ts";
import { findByShownPath } from "../../files/encoded-name.ts";
import { runMeshJob } from "../../formats/mesh-jobs.ts";
import { openNotedWriter } from "../unfinished-notes.ts";
import type { FileServices } from "./new-file.ts";
import { plainStoredName } from "./stored-name.ts";

interface SplitRequest {
  /** The package's path in the downloads folder; without it the asset's first 3MF file is taken. */
  relPath?: unknown;
  /** The part to split off; without it all are. */
  partIndex?: unknown;
  actorId?: string;
}

interface StlFile {
  name: string;
  stl: Uint8Array;
}

const noSuchModel = () => new Failure(404, "Model not found");
const noPackage = () => new Failure(400, "没有找到 3MF 文件");
const packageMissing = () => new Failure(404, "3MF 文件物理路径不存在");
const noSuchPart = (count: number) => new Failure(400, `partIndex 越界（该 3MF 共 ${count} 个零件）`);

/** Adds the parts of an asset's 3MF file to the asset, each as an STL file. Answers the new entries. */
export async function splitThreeMf(
  services: FileServices & { writeMetadata: WriteMetadata },
  assetId: string,
  { relPath, partIndex, actorId }: SplitRequest,
): Promise<AssetFileEntry[]> {
  const asset = services.getModelById(assetId);
  if (!asset) throw noSuchModel();
  const entry = findPackage(asset, relPath);
  if (!entry) throw noPackage();
  const path = findFileToRead(services.DIRS, asset, entry);
  if (!path) throw packageMissing();

  const { count, files } = await runMeshJob("splitPackage", path, partIndex);
  if (files.length === 0) throw noSuchPart(count);
  const added = addStlFiles(services, assetId, files, actorId);
  services.writeMetadata({ id: assetId });
  return added;
}

function findPackage({ folder, files }: ThinAssetRecord, relPath: unknown): AssetFileEntry | undefined {
  if (!relPath) return files.find(({ localName }) => /\.3mf$/i.test(localName ?? ""));
  const home = folder ? `${folder}/` : "";
  const pathOf = ({ localName }: AssetFileEntry) => (localName ? home + localName : null);
  return findByShownPath(files, pathOf, relPath);
}

/** All files and what tells of them appear together, or none of it. */
function addStlFiles(
  { db, DIRS, getModelById, syncModelFile }: FileServices,
  assetId: string,
  files: readonly StlFile[],
  actorId?: string,
): AssetFileEntry[] {
  const asset = getModelById(assetId); // it may have changed while its package was read
  if (!asset) throw noSuchModel();
  const { writer, close } = openNotedWriter({ db, DIRS }, { assetId, operationId: randomUUID() });
  try {
    const added = files.map(({ name, stl }) => {
      const place = placeNewFile(DIRS, asset, plainStoredName(randomUUID(), `${name}.stl`));
      writeFileSync(writer.stageFile(place.path), stl);
      const entry = { name: `${name}.stl`, downloaded: true, localName: place.localName, size: stl.length, url: null };
      return { entry, rowLocalName: place.rowLocalName };
    });
    const entries = added.map(({ entry }) => entry);
    writer.commit(() => {
      const allFiles = JSON.stringify([...asset.files, ...entries]);
      db.prepare("UPDATE models SET files = ? WHERE id = ?").run(allFiles, assetId);
      for (const { entry, rowLocalName } of added) {
        syncModelFile(assetId, { ...entry, localName: rowLocalName }, actorId);
      }
    });
    return entries;
  } finally {
    close();
  }
}
