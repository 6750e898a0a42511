import { createHash } from "node:crypto";
import { statSync } from "node:fs";
import type { Database } from "better-sqlite3";
import { type ModelRow, parseArr } from "../../db/asset-record.ts";
import { type FileEntry, findFileToRead } from "../../files/asset-files.ts";
import {
  fingerprintLocalBuffer,
  hashLocalFileContent,
  LOCAL_FILE_FINGERPRINT_CHUNK,
} from "../../files/local-file-identity.ts";

type ContentTwin = Pick<ModelRow, "id" | "name">;
type Candidate = Pick<ModelRow, "id" | "name" | "folder" | "files">;

/** The three samples of a fingerprint cover a file up to this size as a whole. */
const WHOLLY_SAMPLED_BYTES = 3 * LOCAL_FILE_FINGERPRINT_CHUNK;

/** Finds an asset outside the trash, other than the given one, that holds exactly this content already. */
export async function findContentTwin(
  { db, DIRS }: { db: Database; DIRS: { downloads: string } },
  content: Buffer,
  exceptId = "",
): Promise<ContentTwin | null> {
  const candidates = db
    .prepare<[string, string], Candidate>(`
      SELECT id, name, folder, files FROM models
      WHERE fileHash = ? AND deleted = 0 AND id <> ?
      ORDER BY rowid
    `)
    .all(fingerprintLocalBuffer(content), exceptId);
  if (content.length <= WHOLLY_SAMPLED_BYTES) return candidates[0] ?? null;
  // Equal samples only make a likely twin. Since the caller drops its copy, the other's file on disk has to prove it.
  for (const candidate of candidates) {
    if (await holdsContent(DIRS, candidate, content)) return candidate;
  }
  return null;
}

async function holdsContent(dirs: { downloads: string }, asset: Candidate, content: Buffer): Promise<boolean> {
  const digest = createHash("sha256").update(content).digest("hex");
  for (const entry of parseArr<FileEntry>(asset.files)) {
    const path = findFileToRead(dirs, asset, entry);
    if (path && statSync(path).size === content.length && (await hashLocalFileContent(path)) === digest) return true;
  }
  return false;
}
