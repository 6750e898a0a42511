import type { Dirent } from "node:fs";
import { readdir } from "node:fs/promises";
import type { Database } from "better-sqlite3";
import { tryParse } from "./asset-record.ts";
import { createMirrorWriter, type MirroredLists } from "./mirror-rows.ts";
import { createSidecarRestorer } from "./sidecar-restore.ts";
import { isTextIndexSound } from "./text-index-check.ts";
import { createTurnTaking } from "./turn-taking.ts";

interface RebuildResult {
  rebuilt: number;
  preserved: number;
  errors: number;
  total: number;
}

/** What the tables around `models` lack. */
export interface IndexGaps {
  /** The ids of the assets without some of their tag, file or membership rows, and of those whose lists can't be read. */
  assets: string[];
  isTextIndexSound: boolean;
}

const ASSETS_AT_ONCE = 250;

const invalidList = () => Object.assign(new Error("INDEX_INVALID_MODEL_LIST"), { code: "INDEX_INVALID_MODEL_LIST" });

/**
 * Brings back every asset that has a sidecar but no row, and then repairs the tables around `models`. A large library is
 * better searched for their gaps in a thread.
 */
export async function rebuildFromSidecars(
  db: Database,
  directory: string,
  findGaps: () => Promise<IndexGaps> = async () => findIndexGaps(db),
): Promise<RebuildResult> {
  const result: RebuildResult = { rebuilt: 0, preserved: 0, errors: 0, total: 0 };
  const sidecars = (await listFolder(directory)).filter((entry) => entry.name.endsWith(".json"));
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
  reconcileDatabaseIndexes(db, await findGaps());
  return result;
}

/** Looks through all assets, and changes nothing. */
export function findIndexGaps(db: Database): IndexGaps {
  const nextAssets = db.prepare<[string, number], MirroredRow>(`
    SELECT ${MIRRORED_COLUMNS}
    FROM models
    WHERE id > ?
    ORDER BY id
    LIMIT ?
  `);
  const { lacksMirrors } = createMirrorWriter(db);
  const assets: string[] = [];
  let rows = nextAssets.all("", ASSETS_AT_ONCE);
  while (rows.length > 0) {
    assets.push(...rows.filter(isIncomplete).map(({ id }) => id));
    rows = nextAssets.all(rows.at(-1)!.id, ASSETS_AT_ONCE);
  }
  return { assets, isTextIndexSound: isTextIndexSound(db) };

  function isIncomplete(row: MirroredRow): boolean {
    try {
      return lacksMirrors(parseMirroredRow(row));
    } catch (error) {
      if (hasDatabaseCode(error)) throw error;
      return true;
    }
  }
}

/**
 * Adds the missing tag, file and membership rows, and rebuilds the full-text index unless it is sound: all of it or
 * nothing, so the server answers nobody meanwhile. Answers how many rows it added.
 */
export function reconcileDatabaseIndexes(db: Database, gaps: IndexGaps = findIndexGaps(db)): number {
  const readAsset = db.prepare<[string], MirroredRow>(`SELECT ${MIRRORED_COLUMNS} FROM models WHERE id = ?`);
  const addMissingMirrors = createMirrorWriter(db).addMissingMirrors;
  // Its own savepoint for each asset: of one that can't be read, nothing stays.
  const reconcileAsset = db.transaction((row: MirroredRow) => addMissingMirrors(parseMirroredRow(row)));
  return db.transaction(reconcileAll).immediate();

  function reconcileAll(): number {
    const added = gaps.assets.reduce((count, id) => count + reconcileOrSkip(readAsset.get(id)), 0);
    if (!gaps.isTextIndexSound) db.exec("INSERT INTO models_fts (models_fts) VALUES ('rebuild')");
    return added;
  }

  /** The asset may be gone since it was found. */
  function reconcileOrSkip(row: MirroredRow | undefined): number {
    if (!row) return 0;
    try {
      return reconcileAsset(row);
    } catch (error) {
      if (hasDatabaseCode(error)) throw error;
      console.warn("[index] Asset skipped:", row.id, codeOf(error));
      return 0;
    }
  }
}

const MIRRORED_COLUMNS = "id, folder, files, tags, addedAt, collectionId";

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

async function listFolder(directory: string): Promise<Dirent[]> {
  try {
    return await readdir(directory, { withFileTypes: true });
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
