import type { Database } from "better-sqlite3";
import type { EventActor } from "../../../common/asset-events.ts";
import { HAS_COPIES, type ModelRow, parseArr } from "../../db/asset-record.ts";
import { type FileEntry, findFileToRead } from "../../files/asset-files.ts";
import { hashFileSHA256 } from "../../files/local-file-identity.ts";
import { haveSameContent } from "../../files/same-content.ts";
import { type ChangeServices, noteWork } from "../asset-change.ts";

type ContentTwin = Pick<ModelRow, "id" | "name">;
type Candidate = Pick<ModelRow, "id" | "name" | "folder" | "files">;

/** Finds an asset outside the trash, other than the given one, that has a copy of exactly this file's content already. */
export async function findContentTwin(
  { db, DIRS }: { db: Database; DIRS: { downloads: string } },
  path: string,
  exceptId = "",
): Promise<ContentTwin | null> {
  // The plus keeps SQLite off the index on `deleted`: nearly all assets are live.
  const candidates = db
    .prepare<[string | null, string], Candidate>(`
      SELECT id, name, folder, files FROM models
      WHERE fileHash = ? AND +deleted = 0 AND id <> ? AND ${HAS_COPIES}
      ORDER BY rowid
    `)
    .all(hashFileSHA256(path), exceptId);
  // The caller drops its copy, so the other's file has to be there and prove that it is the same: samples can be equal by
  // chance, and a file that the user keeps elsewhere may be gone since.
  for (const candidate of candidates) {
    if (await holdsContent(DIRS, candidate, path)) return candidate;
  }
  return null;
}

/**
 * Answers that the content of an upload is there already. From now on the user counts on that asset: to undo its import would
 * take the only copy.
 */
export function reuse(library: Pick<ChangeServices, "auditLog">, { id, name }: ContentTwin, actor?: EventActor) {
  noteWork(library, [id], actor);
  return { duplicate: true, dupeOfId: id, dupeOfName: name };
}

async function holdsContent(dirs: { downloads: string }, asset: Candidate, path: string): Promise<boolean> {
  for (const entry of parseArr<FileEntry>(asset.files)) {
    const own = findFileToRead(dirs, asset, entry);
    if (own && (await haveSameContent(own, path))) return true;
  }
  return false;
}
