import { access, constants } from "node:fs/promises";
import type { Database } from "better-sqlite3";
import { digestFile } from "../../files/file-digest.ts";
import { type FileState, readFileState } from "../../files/file-state.ts";
import { type EagleOutcome, eagleSourceHash, nameOfItem } from "./eagle-import-adapter.ts";
import type { EagleEntry, EagleMedia } from "./eagle-library-reader.ts";

/** An item whose file can be read. */
export type UsableEntry = Extract<EagleEntry, EagleMedia>;

/** An item that is to become an asset. Its digest is null when nobody had to know it. */
export interface NewEagleItem {
  status: "create";
  entry: UsableEntry;
  fileHash: string | null;
  /** That of its file before it was read. */
  state: FileState | null;
}

export type EagleDecision = Exclude<EagleOutcome, { status: "imported" }> | NewEagleItem;

type DecideEagleItem = (entry: EagleEntry, displayName: string) => Promise<EagleDecision>;

interface KnownAsset {
  id: string;
  fileHash: string | null;
}

/** Decides what an import does with an item, by the assets that are in the library at that moment. */
export function createEagleDecider(db: Database): DecideEagleItem {
  return createDecider(db, ({ mediaPath }) => digestFile(mediaPath));
}

/** Decides the same, but reads only files that can be known: no other asset's file may have the same size. */
export function createEagleForecaster(db: Database): DecideEagleItem {
  const knownSizes = new Set(db.prepare("SELECT DISTINCT size FROM model_files").pluck().all());
  return createDecider(db, async ({ mediaPath, size }) => {
    if (knownSizes.has(size)) return digestFile(mediaPath);
    await access(mediaPath, constants.R_OK);
    return null;
  });
}

/** `readHash` answers null for a file that no asset can hold. */
function createDecider(db: Database, readHash: (media: EagleMedia) => Promise<string | null>): DecideEagleItem {
  // The "+" keeps SQLite from taking the index of a column that has the same value in most rows.
  const findBySource = db.prepare<[string], KnownAsset>(`
    SELECT id, fileHash FROM models
    WHERE sourceHash = ? AND +deleted = 0
    ORDER BY addedAt DESC, rowid DESC
    LIMIT 2
  `);
  const findByContent = db
    .prepare<[string | null], string>("SELECT id FROM models WHERE fileHash = ? AND +source = 'eagle' AND +deleted = 0")
    .pluck();
  const findByName = db
    .prepare<[string], string>("SELECT id FROM models WHERE name = ? COLLATE NOCASE AND +deleted = 0")
    .pluck();

  return async function decide(entry, displayName) {
    if (entry.errorCode) return { status: "failed", code: entry.errorCode };
    const state = readFileState(entry.mediaPath);
    let fileHash: string | null;
    try {
      fileHash = await readHash(entry);
    } catch {
      return { status: "failed", code: "EAGLE_COPY_FAILED" };
    }
    const ofSameSource = findBySource.all(eagleSourceHash(entry));
    const unchanged = ofSameSource.find((asset) => fileHash !== null && asset.fileHash === fileHash);
    if (unchanged) return { status: "reused", existingId: unchanged.id };
    const [changed] = ofSameSource;
    if (changed) return { status: "review", existingId: changed.id, reason: "same_source_changed" };
    const sameContent = findByContent.get(fileHash);
    if (sameContent) return { status: "reused", existingId: sameContent };
    // "Eagle item 7" is made up, and the seventh item of another library may well be called so, too.
    const sameName = nameOfItem(entry.metadata) === null ? undefined : findByName.get(displayName);
    if (sameName) return { status: "review", existingId: sameName, reason: "same_name_different_content" };
    return { status: "create", entry, fileHash, state };
  };
}
