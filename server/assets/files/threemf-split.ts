import { randomUUID } from "node:crypto";
import { writeFile } from "node:fs/promises";
import type { EventActor } from "../../../common/asset-events.ts";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { Failure } from "../../../common/failure.ts";
import type { ThinAssetRecord } from "../../db/asset-record.ts";
import { findFileToRead, placeNewFile } from "../../files/asset-files.ts";
import { findByShownPath } from "../../files/encoded-name.ts";
import { runMeshJob } from "../../formats/mesh-jobs.ts";
import { type ChangeServices, noteWork } from "../asset-change.ts";
import { changeAssetFiles } from "../unfinished-assets.ts";
import type { FileServices } from "./new-file.ts";
import { plainStoredName } from "./stored-name.ts";

interface SplitRequest {
  /** The package's path in the downloads folder; without it the asset's first 3MF file is taken. */
  relPath?: unknown;
  /** The part to split off; without it all are. */
  partIndex?: unknown;
  actor?: EventActor;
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
  services: FileServices & Pick<ChangeServices, "auditLog" | "writeMetadata">,
  assetId: string,
  { relPath, partIndex, actor }: SplitRequest,
): Promise<AssetFileEntry[]> {
  const asset = services.getModelById(assetId);
  if (!asset) throw noSuchModel();
  const entry = findPackage(asset, relPath);
  if (!entry) throw noPackage();
  const path = findFileToRead(services.DIRS, asset, entry);
  if (!path) throw packageMissing();

  const { count, files } = await runMeshJob("splitPackage", path, partIndex);
  if (files.length === 0) throw noSuchPart(count);
  const added = await addStlFiles(services, assetId, files, actor?.id);
  services.writeMetadata({ id: assetId });
  noteWork(services, [assetId], actor);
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
  services: FileServices,
  assetId: string,
  files: readonly StlFile[],
  actorId?: string,
): Promise<AssetFileEntry[]> {
  const { db, DIRS, getModelById, syncModelFile } = services;
  return changeAssetFiles(services, assetId, async (writer) => {
    const asset = findAsset(); // it may have changed while its package was read
    const added: { entry: AssetFileEntry; rowLocalName: string }[] = [];
    for (const { name, stl } of files) {
      const { path, localName, rowLocalName } = placeNewFile(DIRS, asset, plainStoredName(randomUUID(), `${name}.stl`));
      await writeFile(writer.stageFile(path), stl);
      added.push({
        entry: { name: `${name}.stl`, downloaded: true, localName, size: stl.length, url: null },
        rowLocalName,
      });
    }
    const entries = added.map(({ entry }) => entry);
    await writer.settle();
    writer.commit(() => {
      const allFiles = JSON.stringify([...findAsset().files, ...entries]);
      db.prepare("UPDATE models SET files = ? WHERE id = ?").run(allFiles, assetId);
      for (const { entry, rowLocalName } of added) {
        syncModelFile(assetId, { ...entry, localName: rowLocalName }, actorId);
      }
    });
    return entries;
  });

  function findAsset(): ThinAssetRecord {
    const asset = getModelById(assetId);
    if (!asset) throw noSuchModel();
    return asset;
  }
}
