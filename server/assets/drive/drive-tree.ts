import { extname } from "node:path";
import type { Database } from "better-sqlite3";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { type ModelRow, parseArr } from "../../db/asset-record.ts";
import { findOwnFile } from "../../files/asset-files.ts";
import { managedEntries } from "../sources/managed-entries.ts";

/** Which folders and files the library drive shows. Its paths are divided by "/" or "\". */
export interface DriveTree {
  /** The names in a folder; null when the path is no folder. */
  listFolder(path: string): string[] | null;
  /** Where the content of a file of the drive is stored; null when there is none. */
  findFile(path: string): string | null;
}

/** A file of the drive: an asset, shown by the first file that the library keeps for it. */
interface ShownAsset {
  folder: string | null;
  file: AssetFileEntry | undefined;
}
type Files = Map<string, ShownAsset>;
type AssetRow = Pick<ModelRow, "name" | "files" | "folder">;

const COLLECTIONS = "Collections";
const ALL_ASSETS = "All Assets";
const ORPHANED = "Orphaned";

const MAX_NAME_CHARACTERS = 64;
const VERSION = /@v\d+(\.[^.]*)?$/;

export function createDriveTree({ db, downloadsDir }: { db: Database; downloadsDir: string }): DriveTree {
  const readOnce = rememberUntilChange(db);
  return { listFolder, findFile };

  function listFolder(path: string): string[] | null {
    const parts = splitPath(path);
    if (parts.length === 0) return [COLLECTIONS, ALL_ASSETS, ORPHANED];
    const content = parts.length === 1 && parts[0] === COLLECTIONS ? readCollections() : readFiles(parts);
    return content && [...content.keys()];
  }

  function findFile(path: string): string | null {
    const folder = splitPath(path);
    const name = folder.pop();
    const files = name && readFiles(folder);
    if (!files) return null;
    // An asset can be called like a version of another, so its whole name comes first.
    const names = [name, name.replace(VERSION, "$1"), name.replace(VERSION, "")];
    const asset = names.map((one) => files.get(one)).find(Boolean);
    return asset?.file ? findOwnFile({ downloads: downloadsDir }, asset, asset.file) : null;
  }

  function readFiles([top, collection, ...deeper]: string[]): Files | null {
    if (deeper.length > 0) return null;
    if (top === COLLECTIONS) {
      const id = collection && readCollections().get(collection);
      return id ? readMembers(id) : null;
    }
    if (collection) return null;
    if (top === ALL_ASSETS) return readAllAssets();
    return top === ORPHANED ? readOrphaned() : null;
  }

  /** The ids of the collections by the names of their folders. */
  function readCollections(): Map<string, string> {
    return readOnce(COLLECTIONS, () => {
      const collections = db
        .prepare<[], { id: string; name: string }>("SELECT id, name FROM collections ORDER BY name, id")
        .all();
      return firstOfEachName(
        collections,
        ({ name }) => sanitizeName(name),
        ({ id }) => id,
      );
    });
  }

  function readMembers(collectionId: string): Files {
    return readOnce(`${COLLECTIONS}/${collectionId}`, () => {
      const members = db
        .prepare<[string], AssetRow>(`
          SELECT name, files, folder FROM models
          WHERE deleted = 0 AND id IN (SELECT modelId FROM model_collections WHERE collectionId = ?)
          ORDER BY rowid
        `)
        .all(collectionId);
      return firstOfEachName(members, listedName, showAsset);
    });
  }

  function readAllAssets(): Files {
    return readOnce(ALL_ASSETS, () => {
      const assets = db
        .prepare<[], AssetRow>(`
          SELECT name, files, folder FROM models
          WHERE deleted = 0 AND sync_state IS NOT 'orphaned'
          ORDER BY rowid
          LIMIT 2000
        `)
        .all();
      return firstOfEachName(assets, listedName, showAsset);
    });
  }

  function readOrphaned(): Files {
    return readOnce(ORPHANED, () => {
      const assets = db
        .prepare<[], AssetRow>(`
          SELECT name, files, folder FROM models
          WHERE deleted = 0 AND sync_state = 'orphaned'
          ORDER BY rowid
        `)
        .all();
      return firstOfEachName(assets, ({ name }) => sanitizeName(name), showAsset);
    });
  }
}

/**
 * Programs ask for the attributes of each file, and read a file in a thousand pieces: reading the same list each time
 * would hold up the server. A list is kept until the library changes, here or through another connection.
 */
function rememberUntilChange(db: Database) {
  const countChanges = db.prepare<[], number>("SELECT total_changes()").pluck();
  const lists = new Map<string, Map<string, unknown>>();
  let knownState = "";
  return function readOnce<Value>(key: string, read: () => Map<string, Value>): Map<string, Value> {
    const state = `${countChanges.get()} ${db.pragma("data_version", { simple: true })}`;
    if (state !== knownState) lists.clear();
    knownState = state;
    const list = (lists.get(key) as Map<string, Value> | undefined) ?? read();
    lists.set(key, list);
    return list;
  };
}

function firstOfEachName<Row, Value>(rows: Row[], nameOf: (row: Row) => string, contentOf: (row: Row) => Value) {
  const byName = new Map<string, Value>();
  for (const row of rows) {
    const name = nameOf(row);
    if (!byName.has(name)) byName.set(name, contentOf(row));
  }
  return byName;
}

function showAsset(asset: AssetRow): ShownAsset {
  return { folder: asset.folder, file: managedEntries(asset)[0] };
}

/** The name tells the kind of the file that is read under it. */
function listedName(asset: AssetRow): string {
  const file = managedEntries(asset)[0] ?? parseArr<AssetFileEntry | null>(asset.files).find((one) => one?.localName);
  return sanitizeName(asset.name) + extname(file?.localName ?? "");
}

function sanitizeName(name: string): string {
  const characters = [...(name || "unnamed").replace(/[/\\:*?"<>|]/g, "_")];
  return characters.slice(0, MAX_NAME_CHARACTERS).join("");
}

function splitPath(path: string): string[] {
  return path.split(/[/\\]/).filter(Boolean);
}
