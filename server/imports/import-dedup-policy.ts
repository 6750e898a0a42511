/** What an import knows of an asset that the library already holds, or that the same run has planned. */
export interface CatalogRecord {
  id: string;
  name: string;
  fileHash: string | null;
  sourceHash: string | null;
  /** The asset's `files` as stored: JSON text. */
  files: string;
  folder: string | null;
  storageMode: string | null;
  /** Only for assets that are planned and not in the library yet. */
  previewSourcePath: string | null;
  previewFileCount: number | null;
  previewIsZip: boolean;
  /** All files of such an asset, the one above first. */
  previewFilePaths: readonly string[];
}

/** A row of `models`, or what is known of an asset to come. */
export type CatalogRow = { [Key in keyof CatalogRecord]?: CatalogRecord[Key] | null };

export interface ImportCatalog {
  byFingerprint: Map<string, CatalogRecord[]>;
  byName: Map<string, CatalogRecord[]>;
  bySourceHash: Map<string, CatalogRecord[]>;
}

type ImportMatch = "content" | "fingerprint" | "name" | "source";

export interface ImportConflict {
  id: string;
  name: string;
  match: ImportMatch;
}

interface ImportCandidate {
  catalog?: ImportCatalog | null;
  fingerprint?: string | null;
  name?: string | null;
  sourceHash?: string | null;
  /** Of the records with the candidate's fingerprint, those that seem to hold its other files, too; all when absent. */
  likelyCopies?: readonly CatalogRecord[];
  /** The record whose complete bytes the caller has proven equal to the candidate's. */
  verifiedContentMatch?: Pick<CatalogRecord, "id"> | null;
}

type ImportDecision =
  | {
      kind: "reused";
      reason: "content_match";
      existing: ImportConflict;
      conflicts: ImportConflict[];
      fingerprintMatches: readonly CatalogRecord[];
    }
  | {
      kind: "review";
      reason: "primary_fingerprint_conflict" | "same_name_different_content" | "same_source_changed";
      existing?: undefined;
      conflicts: ImportConflict[];
      fingerprintMatches?: readonly CatalogRecord[];
    }
  | { kind: "create"; reason: null; existing?: undefined; conflicts: []; fingerprintMatches?: undefined };

export function createLocalImportCatalog(rows: Iterable<CatalogRow> = []): ImportCatalog {
  const catalog: ImportCatalog = { byFingerprint: new Map(), byName: new Map(), bySourceHash: new Map() };
  for (const row of rows) addLocalImportCatalogRecord(catalog, row);
  return catalog;
}

export function addLocalImportCatalogRecord(catalog: ImportCatalog, row: CatalogRow): CatalogRecord | undefined {
  const record = addNeighbourRecord(catalog, row);
  if (!record) return undefined;
  addToIndex(catalog.byName, canonicalAssetName(record.name), record);
  addToIndex(catalog.bySourceHash, record.sourceHash, record);
  return record;
}

/**
 * For an asset that comes in together with the candidates. Only its content counts: forty figures of one bundle each have
 * a "base.stl", and "files (1).zip" beside "files.zip" is another download.
 */
export function addNeighbourRecord(catalog: ImportCatalog, row: CatalogRow): CatalogRecord | undefined {
  if (!row.id) return undefined;
  const record = toRecord(row.id, row);
  addToIndex(catalog.byFingerprint, record.fileHash, record);
  return record;
}

/** For an asset that was planned and never came. */
export function removeLocalImportCatalogRecord(catalog: ImportCatalog, record: CatalogRecord): void {
  removeFromIndex(catalog.byFingerprint, record.fileHash, record);
  removeFromIndex(catalog.byName, canonicalAssetName(record.name), record);
  removeFromIndex(catalog.bySourceHash, record.sourceHash, record);
}

/** The key under which names count as the same: "Dragon_Head (2)" and "dragon head" share one. */
export function canonicalAssetName(text: string | null | undefined): string {
  return (text ?? "")
    .normalize("NFKC")
    .replace(/\s*\([0-9]+\)\s*$/, "")
    .replace(/[_-]+/g, " ")
    .replace(/\s+/g, " ")
    .trim()
    .toLowerCase();
}

/** Only proven content is reused; whatever else looks like an asset of the library is left to the user. */
export function decideLocalImport({ catalog, ...candidate }: ImportCandidate): ImportDecision {
  const sameFingerprint = candidate.likelyCopies ?? find(catalog?.byFingerprint, candidate.fingerprint);
  const proven = sameFingerprint.find(({ id }) => id === candidate.verifiedContentMatch?.id);
  if (proven) {
    const existing = toConflict(proven, "content");
    const conflicts = [existing];
    return { kind: "reused", reason: "content_match", existing, conflicts, fingerprintMatches: sameFingerprint };
  }
  if (sameFingerprint.length > 0) {
    const conflicts = toConflicts(sameFingerprint, "fingerprint");
    const reason = "primary_fingerprint_conflict";
    return { kind: "review", reason, conflicts, fingerprintMatches: sameFingerprint };
  }
  const sameName = find(catalog?.byName, canonicalAssetName(candidate.name));
  if (sameName.length > 0) {
    return { kind: "review", reason: "same_name_different_content", conflicts: toConflicts(sameName, "name") };
  }
  const sameSource = find(catalog?.bySourceHash, candidate.sourceHash);
  if (sameSource.length > 0) {
    return { kind: "review", reason: "same_source_changed", conflicts: toConflicts(sameSource, "source") };
  }
  return { kind: "create", reason: null, conflicts: [] };
}

function toRecord(id: string, row: CatalogRow): CatalogRecord {
  return {
    id,
    name: row.name || "",
    fileHash: row.fileHash || null,
    sourceHash: row.sourceHash || null,
    files: row.files || "[]",
    folder: row.folder || null,
    storageMode: row.storageMode || null,
    previewSourcePath: row.previewSourcePath || null,
    previewFileCount: row.previewFileCount ?? null,
    previewIsZip: row.previewIsZip === true,
    previewFilePaths: row.previewFilePaths ?? [],
  };
}

function addToIndex(index: Map<string, CatalogRecord[]>, key: string | null, record: CatalogRecord): void {
  if (!key) return;
  const records = index.get(key);
  if (records) records.push(record);
  else index.set(key, [record]);
}

function removeFromIndex(index: Map<string, CatalogRecord[]>, key: string | null, record: CatalogRecord): void {
  const records = (key && index.get(key)) || [];
  if (records.includes(record)) records.splice(records.indexOf(record), 1);
}

function find(index: Map<string, CatalogRecord[]> | undefined, key: string | null | undefined): CatalogRecord[] {
  return (key && index?.get(key)) || [];
}

function toConflicts(records: readonly CatalogRecord[], match: ImportMatch): ImportConflict[] {
  return records.map((record) => toConflict(record, match));
}

function toConflict({ id, name }: CatalogRecord, match: ImportMatch): ImportConflict {
  return { id, name, match };
}
