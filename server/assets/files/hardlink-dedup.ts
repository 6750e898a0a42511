import { randomUUID } from "node:crypto";
import { linkSync, lstatSync, renameSync, statSync } from "node:fs";
import { isDeepStrictEqual } from "node:util";
import type { Database } from "better-sqlite3";
import type { EmitEvent } from "../../core/event-bus.ts";
import type { ModelRow } from "../../db/asset-record.ts";
import { addColumns } from "../../db/migrations/schema-steps.ts";
import { digestFile } from "../../files/file-digest.ts";
import { removeWhenFree } from "../../files/held-files.ts";
import { groupBy } from "../group-by.ts";
import { hasFoundFolder, noteFoundFolder } from "../places/found-folder.ts";
import { findMainManagedFile } from "../sources/managed-entries.ts";

interface Library {
  db: Database;
  downloadsDir: string;
}

/** An edge between two assets with the same content. */
interface DuplicateEdge {
  canonicalId: string;
  duplicateId: string;
  fileHash: string | null;
}

/** A duplicate that can be folded is live and in its place, and hasn't been folded yet. */
const isFoldable = (asset: string) => `${asset}.deleted <> 1 AND ${asset}.sync_state NOT IN ('orphaned', 'hardlinked')`;

/**
 * Has assets with the same content share one file on disk: the main file of each duplicate becomes a hard link to that
 * of the canonical asset. The library replaces files and never writes into them, so a later change of one asset leaves
 * the other as it was. An outside program that writes into the shared file changes both.
 */
export async function hardlinkDuplicates({
  db,
  downloadsDir,
  emitEvent,
  dryRun = false,
}: Library & { emitEvent?: EmitEvent; dryRun?: boolean }) {
  addColumns(db, "models", { hardlink_target: "TEXT" });
  const dirs = { downloads: downloadsDir };
  const findAsset = db.prepare<[string], ModelRow>("SELECT * FROM models WHERE id = ?");
  const count = { linked: 0, skipped: 0, errors: 0 };

  for (const edges of groupBy(listFoldableEdges(db), ({ fileHash }) => fileHash || null).values()) {
    const canonical = findAsset.get(edges[0]!.canonicalId);
    const canonicalPath = canonical && findMainManagedFile(dirs, canonical);
    if (canonicalPath) for (const { duplicateId } of edges) await fold(duplicateId, canonical, canonicalPath);
    else count.skipped++;
  }
  return count;

  async function fold(duplicateId: string, canonical: ModelRow, canonicalPath: string): Promise<void> {
    const duplicate = findAsset.get(duplicateId);
    const path = duplicate && findMainManagedFile(dirs, duplicate);
    if (!path || path === canonicalPath) return void count.skipped++;
    const likeness = await compareFiles(path, canonicalPath);
    if (likeness === "one file") recordLink(duplicateId, canonicalPath, { isNew: false });
    if (likeness !== "equal") return void count.skipped++;
    if (dryRun) {
      console.log(`[HardlinkDedup] DRY-RUN: ${path} → ${canonicalPath}`);
      return void count.linked++;
    }
    try {
      replaceByLink(path, canonicalPath);
      recordLink(duplicateId, canonicalPath, { isNew: true });
      announce(duplicate, canonical, canonicalPath);
      count.linked++;
    } catch (error) {
      const { code, message } = error as NodeJS.ErrnoException;
      count.skipped++;
      if (code === "EXDEV") return console.warn(`[HardlinkDedup] EXDEV: cross-fs, skipping "${duplicate.name}"`);
      count.errors++;
      console.warn(`[HardlinkDedup] Error "${duplicate.name}":`, message);
    }
  }

  function recordLink(id: string, canonicalPath: string, { isNew }: { isNew: boolean }): void {
    const asset = findAsset.get(id);
    if (!asset) return;
    // The state that is overwritten may have been the only thing that told of a found folder.
    const metaSourceMap = hasFoundFolder(asset) ? noteFoundFolder(asset.metaSourceMap) : asset.metaSourceMap;
    db.prepare(`
      UPDATE models
      SET sync_state = 'hardlinked', hardlink_target = ?, metaSourceMap = ?, version = version + ?
      WHERE id = ?
    `).run(canonicalPath, metaSourceMap, isNew ? 1 : 0, id);
  }

  function announce({ id, name }: ModelRow, canonical: ModelRow, canonicalPath: string): void {
    const savedBytes = statSync(canonicalPath).size;
    emitEvent?.("model.hardlinked", "system", "dedup", {
      id,
      name,
      canonicalId: canonical.id,
      canonicalPath,
      savedBytes,
    });
    console.log(`[HardlinkDedup] Linked "${name}" → "${canonical.name}"`);
  }
}

/** How many duplicates there are, and how many bytes on disk folding them would free. */
export function estimateDeduplicationSavings({ db, downloadsDir }: Library) {
  const duplicates = db
    .prepare<[], ModelRow>(`
      SELECT duplicate.* FROM asset_edges
      JOIN models AS duplicate ON duplicate.id = target_asset_id
      WHERE relation = 'duplicate_of' AND ${isFoldable("duplicate")}
    `)
    .all();
  const sizes = duplicates.map((duplicate) => {
    const path = findMainManagedFile({ downloads: downloadsDir }, duplicate);
    return (path && statSync(path, { throwIfNoEntry: false })?.size) || 0;
  });
  return { duplicateCount: duplicates.length, savingsBytes: sizes.reduce((sum, size) => sum + size, 0) };
}

function listFoldableEdges(db: Database): DuplicateEdge[] {
  return db
    .prepare<[], DuplicateEdge>(`
      SELECT canonical.id AS canonicalId, duplicate.id AS duplicateId, canonical.fileHash
      FROM asset_edges AS edge
      JOIN models AS canonical ON canonical.id = edge.source_asset_id
      JOIN models AS duplicate ON duplicate.id = edge.target_asset_id
      WHERE edge.relation = 'duplicate_of' AND ${isFoldable("canonical")} AND ${isFoldable("duplicate")}
      ORDER BY edge.rowid
    `)
    .all();
}

/** Nothing but the caller's own next step may come after the last look, or a file could change unseen. */
async function compareFiles(path: string, canonicalPath: string): Promise<"different" | "equal" | "one file"> {
  const paths = [path, canonicalPath];
  try {
    const [file, canonical] = paths.map(lookAt);
    if (file!.size !== canonical!.size) return "different";
    if (isDeepStrictEqual(file, canonical)) return "one file";
    const [digest, canonicalDigest] = await Promise.all(paths.map(digestFile));
    // Reading takes long: what was written meanwhile must not be lost.
    const isUnchanged = isDeepStrictEqual(paths.map(lookAt), [file, canonical]);
    return digest === canonicalDigest && isUnchanged ? "equal" : "different";
  } catch {
    return "different"; // what can't be read is left alone
  }
}

/** Which file a path names, and whether it was written to. */
function lookAt(path: string) {
  const found = lstatSync(path, { bigint: true });
  if (!found.isFile()) throw new Error("Not a regular file");
  const { dev, ino, size, mtimeNs } = found;
  return { dev, ino, size, mtimeNs };
}

/** The path names the old file or the new one, and never nothing. */
function replaceByLink(path: string, canonicalPath: string): void {
  const temporary = `${path}.qz-link-${randomUUID()}`;
  try {
    linkSync(canonicalPath, temporary);
    renameSync(temporary, path);
  } finally {
    removeWhenFree(temporary);
  }
}
