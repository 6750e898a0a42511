import type { Database } from "better-sqlite3";
import type { FolderGroups } from "./folder-inventory.ts";
import { projectNameOf } from "./folder-units.ts";

/** A project that an asset of the library was made of. */
export interface IncrementallyIgnoredUnit {
  projectName: string;
  filePaths: string[];
  existingId: string;
  existingName: string;
}

interface AssetFolder {
  id: string;
  name: string;
  folder: string;
}

const MAX_NAME_LENGTH = 120;
/** What the folder of a copied asset has before the project's name. */
const COPY_PREFIX = /^local_.{8}_/;

/** Takes the projects out of the groups that the library holds already. Files that stand for themselves always stay. */
export function applyIncrementalFilter(
  db: Database,
  groups: FolderGroups,
  folderPath: string,
): IncrementallyIgnoredUnit[] {
  const assetOf = indexByFolderName(db);
  const ignored: IncrementallyIgnoredUnit[] = [];
  for (const [key, filePaths] of [...groups]) {
    if (key === null) continue;
    const projectName = projectNameOf(key, folderPath);
    const asset = assetOf.get(toFolderName(projectName));
    if (!asset) continue;
    groups.delete(key);
    ignored.push({ projectName, filePaths, existingId: asset.id, existingName: asset.name });
  }
  return ignored;
}

/** The first asset for each name on the way to an asset's folder. Part of a name isn't enough: "Art" is no "Artemis". */
function indexByFolderName(db: Database): Map<string, AssetFolder> {
  const assets = db.prepare<[], AssetFolder>(`
    SELECT id, name, folder FROM models
    WHERE folder IS NOT NULL AND deleted = 0
    ORDER BY rowid
  `);
  const byName = new Map<string, AssetFolder>();
  for (const asset of assets.iterate()) {
    for (const part of asset.folder.split(/[/\\]/)) {
      const name = part.replace(COPY_PREFIX, "");
      if (!byName.has(name)) byName.set(name, asset);
    }
  }
  return byName;
}

function toFolderName(projectName: string): string {
  return projectName.replace(/[<>:"/\\|?*]/g, "_").slice(0, MAX_NAME_LENGTH);
}
