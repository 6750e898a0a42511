import { type Dirent, readdirSync } from "node:fs";
import type { Database } from "better-sqlite3";
import { tryParse } from "./asset-record.ts";
import { createMirrorWriter, type MirroredLists } from "./mirror-rows.ts";
import { createSidecarRestorer } from "./sidecar-restore.ts";
import { createTurnTaking } from "./turn-taking.ts";

interface RebuildResult {
  rebuilt: number;
  preserved: number;
  errors: number;
  total: number;
}

const ASSETS_AT_ONCE = 250;

const invalidList = () => Object.assign(new Error("INDEX_INVALID_MODEL_LIST"), { code: "INDEX_INVALID_MODEL_LIST" });

/** Brings back every asset that has a sidecar but no row, and then repairs the tables around `models`. */
export async function rebuildFromSidecars(db: Database, directory: string): Promise<RebuildResult> {
  const result: RebuildResult = { rebuilt: 0, preserved: 0, errors: 0, total: 0 };
  const sidecars = listFolder(directory).filter((entry) => entry.name.endsWith(".json"));
  const restore = createSidecarRestorer(db, directory);
  const giveWay = createTurnTaking();
  for (const entry of sidecars) {
    await giveWay();
    result.total++;
    try {
      result[restore(entry) ? "rebuilt" : "preserved"]++;
    } catch (error) {
      if (isDatabaseFailure(error)) throw error;
      result.errors++;
    }
  }
  reconcileDatabaseIndexes(db);
  return result;
}

/**
 * Adds the missing tag, file and membership rows of all assets and rebuilds the full-text index: all of it or nothing, so
 * the server answers nobody meanwhile.
 */
export function reconcileDatabaseIndexes(db: Database): number {
  const nextAssets = db.prepare<[string, number], MirroredRow>(`
    SELECT id, folder, files, tags, addedAt, collectionId
    FROM models
    WHERE id > ?
    ORDER BY id
    LIMIT ?
  `);
  const addMissingMirrors = createMirrorWriter(db).addMissingMirrors;
  // Its own savepoint for each asset: of one that can't be read, nothing stays.
  const reconcileAsset = db.transaction((row: MirroredRow) => addMissingMirrors(parseMirroredRow(row)));
  return db.transaction(reconcileAll).immediate();

  function reconcileAll(): number {
    let added = 0;
    let rows = nextAssets.all("", ASSETS_AT_ONCE);
    while (rows.length > 0) {
      for (const row of rows) added += reconcileOrSkip(row);
      rows = nextAssets.all(rows.at(-1)!.id, ASSETS_AT_ONCE);
    }
    db.exec("INSERT INTO models_fts (models_fts) VALUES ('rebuild')");
    return added;
  }

  function reconcileOrSkip(row: MirroredRow): number {
    try {
      return reconcileAsset(row);
    } catch (error) {
      if (hasDatabaseCode(error)) throw error;
      console.warn("[index] Asset skipped:", row.id, codeOf(error));
      return 0;
    }
  }
}

interface MirroredRow {
  id: string;
  folder: string | null;
  files: string | null;
  tags: string | null;
  addedAt: string | null;
  collectionId: string | null;
}

function parseMirroredRow(row: MirroredRow): MirroredLists {
  const parseList = (text: string | null) => {
    const list = tryParse<unknown>(text || "[]", null);
    if (!Array.isArray(list)) throw invalidList();
    return list;
  };
  return { ...row, files: parseList(row.files), tags: parseList(row.tags) };
}

function listFolder(directory: string): Dirent[] {
  try {
    return readdirSync(directory, { withFileTypes: true });
  } catch (error) {
    if (codeOf(error) === "ENOENT") return [];
    throw error;
  }
}

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code ?? String(error);
const hasDatabaseCode = (error: unknown) => codeOf(error).startsWith("SQLITE_");

/** A taken code or file id is the sidecar's fault; a full disk or a lock is not. */
function isDatabaseFailure(error: unknown): boolean {
  return hasDatabaseCode(error) && !codeOf(error).startsWith("SQLITE_CONSTRAINT");
}
