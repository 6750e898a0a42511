import { fingerprintLocalFile } from "../../files/local-file-identity.ts";
import { type CatalogRecord, canonicalAssetName, type ImportCatalog } from "../import-dedup-policy.ts";
import type { FolderGroups } from "./folder-inventory.ts";
import { projectNameOf } from "./folder-units.ts";
import { findHolder } from "./held-content.ts";
import { possibleNames } from "./unit-name.ts";

/** A project that an asset of the library was made of. */
export interface IncrementallyIgnoredUnit {
  projectName: string;
  filePaths: string[];
  existingId: string;
  existingName: string;
}

interface KnownLibrary {
  dirs: { downloads: string };
  catalog: ImportCatalog;
}

/** Takes the projects out of the groups that the library holds already. Files that stand for themselves always stay. */
export async function applyIncrementalFilter(
  library: KnownLibrary,
  groups: FolderGroups,
  folderPath: string,
): Promise<IncrementallyIgnoredUnit[]> {
  const ignored: IncrementallyIgnoredUnit[] = [];
  for (const [key, filePaths] of [...groups]) {
    if (key === null) continue;
    const projectName = projectNameOf(key, folderPath);
    const asset = await findProject(library, projectName, filePaths);
    if (!asset) continue;
    groups.delete(key);
    ignored.push({ projectName, filePaths, existingId: asset.id, existingName: asset.name });
  }
  return ignored;
}

/** Many projects have the same name, so an asset has to hold the files, too. */
async function findProject(
  { dirs, catalog }: KnownLibrary,
  projectName: string,
  filePaths: readonly string[],
): Promise<CatalogRecord | null> {
  const names = possibleNames(projectName).map(canonicalAssetName);
  const twins = catalog.byFingerprint.get((await fingerprintLocalFile(filePaths[0]!)) ?? "") ?? [];
  const namesakes = twins.filter(({ name }) => names.includes(canonicalAssetName(name)));
  return findHolder(dirs, filePaths, namesakes);
}
