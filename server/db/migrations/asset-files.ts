import type { Database } from "better-sqlite3";
import { createRowFinder } from "../../files/asset-files.ts";
import { type FileEntry, isDownloaded, isFileEntry, readList } from "./asset-lists.ts";
import { addColumns, tryStep } from "./schema-steps.ts";

interface AssetFiles {
  id: string;
  folder: string | null;
  files: string | null;
  addedAt: string | null;
}

export function createFileTable(db: Database): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS model_files (
      id         TEXT PRIMARY KEY DEFAULT (lower(hex(randomblob(8)))),
      modelId    TEXT NOT NULL REFERENCES models(id) ON DELETE CASCADE,
      name       TEXT NOT NULL,
      localName  TEXT,
      url        TEXT,
      fileType   TEXT,
      size       INTEGER DEFAULT 0,
      downloaded INTEGER DEFAULT 0,
      addedAt    TEXT DEFAULT (datetime('now'))
    );
    CREATE INDEX IF NOT EXISTS idx_mf_model ON model_files(modelId);
    CREATE INDEX IF NOT EXISTS idx_mf_type ON model_files(fileType);
    CREATE INDEX IF NOT EXISTS idx_mf_dl ON model_files(downloaded);
  `);
}

export function addFileVersions(db: Database): void {
  addColumns(db, "model_files", {
    versionOf: "TEXT",
    versionNum: "INTEGER DEFAULT 1",
    versionNote: "TEXT",
    isCurrentVer: "INTEGER DEFAULT 1",
    createdBy: "TEXT DEFAULT 'user'",
    description: "TEXT",
  });
  db.exec(`
    CREATE INDEX IF NOT EXISTS idx_mf_version ON model_files(versionOf);
    CREATE INDEX IF NOT EXISTS idx_mf_current ON model_files(modelId, isCurrentVer);
  `);
}

/** Gives every entry of the assets' file lists a row of its own. An asset with an entry that can't be stored is left there. */
export function copyFileLists(db: Database): void {
  const insertFile = db.prepare(`
    INSERT OR IGNORE INTO model_files
      (id, modelId, name, localName, url, fileType, size, downloaded, isCurrentVer, addedAt)
    VALUES (lower(hex(randomblob(8))), ?, ?, ?, ?, ?, ?, ?, 1, ?)
  `);
  let copied = 0;
  for (const asset of assetsWithFiles(db)) tryStep(db, () => copyFilesOf(asset));
  console.log(`[DB] model_files: migrated ${copied} file records from JSON`);

  function copyFilesOf({ id, files, addedAt }: AssetFiles): void {
    for (const entry of readList(files) ?? []) {
      if (!isFileEntry(entry) || !entry.name) continue;
      copied += insertFile.run(
        id,
        entry.name,
        entry.localName ?? null,
        entry.url ?? null,
        typeFromLastDot(String(entry.name)),
        entry.size ?? 0,
        isDownloaded(entry) ? 1 : 0,
        addedAt || new Date().toISOString(),
      ).changes;
    }
  }
}

/** Adds the rows that the first copy missed; rows that exist and the lists themselves stay as they are. */
export function addMissingFiles(db: Database): void {
  const insertMissing = db.prepare(`
    INSERT INTO model_files
      (id, modelId, name, localName, url, fileType, size, downloaded, isCurrentVer, createdBy, addedAt)
    SELECT lower(hex(randomblob(8))), @modelId, @name, NULLIF(@localName, ''), @url, @fileType, @size, @downloaded, 1,
      'migration-v37', @addedAt
    WHERE NOT EXISTS (
      SELECT 1 FROM model_files
      WHERE modelId = @modelId AND name = @name AND COALESCE(localName, '') = @localName
    )
  `);
  const findFiles = db.prepare<[string], { name: string; localName: string | null }>(
    "SELECT name, localName FROM model_files WHERE modelId = ?",
  );
  for (const { id, folder, files, addedAt } of assetsWithFiles(db)) {
    // Rows name a file with the asset's folder, entries without it: a second row would count its size twice.
    const findRow = createRowFinder({ folder }, findFiles.all(id));
    for (const file of mergeFileEntries(readList(files) ?? [], addedAt)) {
      if (findRow(file)?.name === file.name) continue;
      insertMissing.run({
        ...file,
        modelId: id,
        fileType: typeOfBaseName(file.name),
        downloaded: file.downloaded ? 1 : 0,
      });
    }
  }
  db.exec(`
    CREATE INDEX IF NOT EXISTS idx_mf_identity ON model_files(modelId, name, localName);
    CREATE INDEX IF NOT EXISTS idx_mf_type_model ON model_files(fileType, modelId);
    CREATE INDEX IF NOT EXISTS idx_mf_downloaded_model ON model_files(downloaded, modelId);
  `);
}

function assetsWithFiles(db: Database): AssetFiles[] {
  return db.prepare<[], AssetFiles>("SELECT id, folder, files, addedAt FROM models").all();
}

interface MergedFile {
  name: string;
  localName: string;
  url: string | null;
  size: number;
  downloaded: boolean;
  addedAt: string;
}

/** One file for each name and local name; what a repeated entry knows beyond the first is kept. */
function mergeFileEntries(entries: unknown[], assetAddedAt: string | null): MergedFile[] {
  const merged = new Map<string, MergedFile>();
  for (const entry of entries.filter(isFileEntry)) {
    const file = readFileEntry(entry, assetAddedAt);
    if (!file.name) continue;
    const key = JSON.stringify([file.name, file.localName]);
    const known = merged.get(key);
    if (!known) {
      merged.set(key, file);
      continue;
    }
    known.url ??= file.url;
    known.size = Math.max(known.size, file.size);
    known.downloaded ||= file.downloaded;
  }
  return [...merged.values()];
}

function readFileEntry(entry: FileEntry, assetAddedAt: string | null): MergedFile {
  return {
    name: String(entry.name || entry.localName || "").trim(),
    localName: String(entry.localName ?? ""),
    url: entry.url ? String(entry.url) : null,
    size: Math.max(0, Number(entry.size) || 0),
    downloaded: isDownloaded(entry),
    addedAt: String(entry.addedAt || assetAddedAt || new Date().toISOString()),
  };
}

/** The rule of the first copy: "README" has the type "readme". Its rows are in use, so the two rules stay apart. */
function typeFromLastDot(name: string): string {
  return plainType(name.slice(name.lastIndexOf(".") + 1));
}

/** The rule since then: only a dot behind the first character of the base name begins a type. */
function typeOfBaseName(name: string): string {
  const baseName = name.slice(Math.max(name.lastIndexOf("/"), name.lastIndexOf("\\")) + 1);
  const dot = baseName.lastIndexOf(".");
  return dot > 0 ? plainType(baseName.slice(dot + 1)) : "bin";
}

function plainType(text: string): string {
  return text.toLowerCase().replace(/[^a-z0-9]/g, "") || "bin";
}
