import { webcrypto } from "node:crypto";
import type { Database } from "better-sqlite3";
import { type ModelRow, parseArr } from "../../db/asset-record.ts";
import { type FileEntry, findFileToRead } from "../../files/asset-files.ts";
import { fingerprintLocalBuffer, hashLocalFileContent } from "../../files/local-file-identity.ts";
import type { UploadedFile } from "./upload-files.ts";

/** What an upload has shown so far, by sampled fingerprint. There is no id while the asset is still being made. */
export type SeenContent = Map<string, { contentHash: string; id: string | null; name: string }>;

export interface UploadDecision {
  decision: "create" | "reused" | "review";
  reason: "same_batch_exact_content" | "exact_content_match" | "primary_fingerprint_conflict" | null;
  existingId: string | null;
  existingName: string | null;
  /** The sampled fingerprint. */
  fileHash: string;
}

type Library = { db: Database; DIRS: { downloads: string } };
type Candidate = Pick<ModelRow, "id" | "name" | "folder" | "files">;

/**
 * Tells whether the library, or an earlier file of the same upload, holds a file already. Only equal bytes prove that:
 * what merely has the same samples is left to the user. An asset of several files is never taken for one of them.
 */
export async function uploadBufferDecision(
  { db, DIRS }: Library,
  { filename, content }: Pick<UploadedFile, "filename" | "content">,
  seen: SeenContent,
): Promise<UploadDecision> {
  const fileHash = fingerprintLocalBuffer(content);
  const contentHash = await digest(content);
  const earlier = seen.get(fileHash);
  if (earlier?.contentHash === contentHash) return decide("reused", "same_batch_exact_content", earlier);

  const candidates = findCandidates(db, fileHash);
  for (const candidate of candidates) {
    if ((await hashOnlyFile(DIRS, candidate)) !== contentHash) continue;
    seen.set(fileHash, { contentHash, id: candidate.id, name: candidate.name });
    return decide("reused", "exact_content_match", candidate);
  }
  const lookalike = candidates[0] ?? earlier;
  if (lookalike) return decide("review", "primary_fingerprint_conflict", lookalike);
  seen.set(fileHash, { contentHash, id: null, name: filename });
  return decide("create", null);

  function decide(
    decision: UploadDecision["decision"],
    reason: UploadDecision["reason"],
    existing?: { id: string | null; name: string },
  ): UploadDecision {
    return { decision, reason, existingId: existing?.id ?? null, existingName: existing?.name ?? null, fileHash };
  }
}

function findCandidates(db: Database, fileHash: string): Candidate[] {
  return db
    .prepare<[string], Candidate>(`
      SELECT id, name, folder, files FROM models
      WHERE fileHash = ? AND deleted = 0
      ORDER BY rowid
    `)
    .all(fileHash);
}

/** Null for an asset of several files, and when its file is gone. */
async function hashOnlyFile(dirs: Library["DIRS"], asset: Candidate): Promise<string | null> {
  const [entry, ...others] = parseArr<FileEntry>(asset.files);
  const path = entry && others.length === 0 ? findFileToRead(dirs, asset, entry) : null;
  return path && hashLocalFileContent(path);
}

/** Beside the event loop: an upload may be large. */
async function digest(content: Buffer): Promise<string> {
  return Buffer.from(await webcrypto.subtle.digest("SHA-256", content)).toString("hex");
}
