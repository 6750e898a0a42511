import { access, constants } from "node:fs/promises";
import type { Database } from "better-sqlite3";
import { groupBy } from "../../assets/group-by.ts";
import { HAS_COPIES } from "../../db/asset-record.ts";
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

/** What an item may be compared with, the newest first. */
interface KnownAssets {
  ofSource(sourceHash: string): KnownAsset[];
  ofContent(fileHash: string): string | undefined;
}

/** Decides what an import does with an item of the library, by the assets that are in ours at that moment. */
export function createEagleDecider(db: Database, entries: readonly EagleEntry[]): DecideEagleItem {
  return createDecider(db, entries, findStoredAssets(db), ({ mediaPath }) => digestFile(mediaPath));
}

/**
 * Decides the same for one item after the other, as if those before had come in. It reads only files that can be known:
 * no other file, of an asset or of an item, may have the same size.
 */
export function createEagleForecaster(db: Database, entries: readonly EagleEntry[]): DecideEagleItem {
  const knownSizes = new Set(db.prepare("SELECT DISTINCT size FROM model_files").pluck().all());
  const itemsOfSize = groupBy(entries.filter(isUsable), ({ size }) => size);
  const stored = findStoredAssets(db);
  const planned: (KnownAsset & { sourceHash: string })[] = [];
  const known: KnownAssets = {
    ofSource: (hash) => [...planned.filter(({ sourceHash }) => sourceHash === hash), ...stored.ofSource(hash)],
    ofContent: (hash) => stored.ofContent(hash) ?? planned.find(({ fileHash }) => fileHash === hash)?.id,
  };
  const decide = createDecider(db, entries, known, async ({ mediaPath, size }) => {
    if (knownSizes.has(size) || itemsOfSize.get(size)!.length > 1) return digestFile(mediaPath);
    await access(mediaPath, constants.R_OK);
    return null;
  });
  return async function forecast(entry, displayName) {
    const decided = await decide(entry, displayName);
    if (decided.status !== "create") return decided;
    const id = `preview-${planned.length + 1}`;
    planned.unshift({ id, fileHash: decided.fileHash, sourceHash: eagleSourceHash(entry) });
    return decided;
  };
}

function findStoredAssets(db: Database): KnownAssets {
  // The "+" keeps SQLite from taking the index of a column that has the same value in most rows.
  const findBySource = db.prepare<[string], KnownAsset>(`
    SELECT id, fileHash FROM models
    WHERE sourceHash = ? AND +deleted = 0
    ORDER BY addedAt DESC, rowid DESC
    LIMIT 2
  `);
  const findByContent = db
    .prepare<[string], string>("SELECT id FROM models WHERE fileHash = ? AND +source = 'eagle' AND +deleted = 0")
    .pluck();
  return { ofSource: (hash) => findBySource.all(hash), ofContent: (hash) => findByContent.get(hash) };
}

/** `readHash` answers null for a file that no asset can hold. */
function createDecider(
  db: Database,
  entries: readonly EagleEntry[],
  known: KnownAssets,
  readHash: (media: EagleMedia) => Promise<string | null>,
): DecideEagleItem {
  const findByName = db.prepare<[string], { id: string; sourceHash: string | null }>(`
    SELECT id, sourceHash FROM models
    WHERE name = ? COLLATE NOCASE AND +deleted = 0 AND ${HAS_COPIES}
  `);
  const ownSources = new Set<string | null>(entries.map(eagleSourceHash));

  return async function decide(entry, displayName) {
    if (!isUsable(entry)) return { status: "failed", code: entry.errorCode };
    const state = readFileState(entry.mediaPath);
    let fileHash: string | null;
    try {
      fileHash = await readHash(entry);
    } catch {
      return { status: "failed", code: "EAGLE_COPY_FAILED" };
    }
    const ofSameSource = known.ofSource(eagleSourceHash(entry));
    const unchanged = ofSameSource.find((asset) => fileHash !== null && asset.fileHash === fileHash);
    if (unchanged) return { status: "reused", existingId: unchanged.id };
    const [changed] = ofSameSource;
    if (changed) return { status: "review", existingId: changed.id, reason: "same_source_changed" };
    const sameContent = fileHash === null ? undefined : known.ofContent(fileHash);
    if (sameContent) return { status: "reused", existingId: sameContent };
    const sameName = findNamesake(entry, displayName);
    if (sameName) return { status: "review", existingId: sameName, reason: "same_name_different_content" };
    return { status: "create", entry, fileHash, state };
  };

  /** Pictures that were saved from one page bear its title: other items of the same library are no namesakes. */
  function findNamesake({ metadata }: EagleEntry, displayName: string): string | undefined {
    // "Eagle item 7" is made up, and the seventh item of another library may well be called so, too.
    if (nameOfItem(metadata) === null) return undefined;
    return findByName.all(displayName).find(({ sourceHash }) => !ownSources.has(sourceHash))?.id;
  }
}

function isUsable(entry: EagleEntry): entry is UsableEntry {
  return entry.errorCode === null;
}
