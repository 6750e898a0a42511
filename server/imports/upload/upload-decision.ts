import { createHash, webcrypto } from "node:crypto";
import type { Database } from "better-sqlite3";
import { HAS_COPIES, type ModelRow, parseArr } from "../../db/asset-record.ts";
import { type FileEntry, findFileToRead } from "../../files/asset-files.ts";
import { fingerprintLocalBuffer, hashLocalFileContent } from "../../files/local-file-identity.ts";
import type { UploadedFile } from "./upload-files.ts";

/** What an upload has shown so far, by sampled fingerprint. There is no id while the asset is still being made. */
type SeenContent = Map<string, { contentHash: string; id: string | null; name: string }>;

export interface UploadDecision {
  decision: "create" | "reused" | "review";
  reason: "same_batch_exact_content" | "exact_content_match" | "primary_fingerprint_conflict" | null;
  existingId: string | null;
  existingName: string | null;
  /** The sampled fingerprint. */
  fileHash: string;
  /** The SHA-256 of all bytes. */
  contentHash: string;
}

type Library = { db: Database; DIRS: { downloads: string } };
type Content = Pick<UploadedFile, "filename" | "content">;
type Candidate = Pick<ModelRow, "id" | "name" | "folder" | "files">;

/**
 * Tells whether the library, or an earlier file of the same upload, holds a file already. Only equal bytes prove that:
 * what merely has the same samples is left to the user. An asset of several files is never taken for one of them.
 */
export async function uploadBufferDecision(
  library: Library,
  { filename, content }: Content,
  seen: SeenContent,
): Promise<UploadDecision> {
  const fileHash = fingerprintLocalBuffer(content);
  const contentHash = await digest(content);
  const earlier = seen.get(fileHash);
  if (earlier?.contentHash === contentHash) return decide("reused", "same_batch_exact_content", earlier);

  const candidates = findCandidates(library, "fileHash", fileHash);
  for (const candidate of candidates) {
    if ((await hashOnlyFile(library, candidate)) !== contentHash) continue;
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
    const known = { existingId: existing?.id ?? null, existingName: existing?.name ?? null };
    return { decision, reason, ...known, fileHash, contentHash };
  }
}

/** Decides about files that come together, each for itself. */
export async function decideFiles(library: Library, files: readonly Content[]): Promise<UploadDecision[]> {
  const seen: SeenContent = new Map();
  const decisions: UploadDecision[] = [];
  for (const file of files) decisions.push(await uploadBufferDecision(library, file, seen));
  return decisions;
}

/** Decides about files that are to become one asset. They may be one already: the same upload makes it only once. */
export async function decideBundle(library: Library, files: readonly Content[]): Promise<UploadDecision[]> {
  const decisions = await decideFiles(library, files);
  const existing = await findBundle(library, identify(decisions.filter(({ decision }) => decision === "create")));
  if (!existing) return decisions;
  const reused = { reason: "exact_content_match", existingId: existing.id, existingName: existing.name } as const;
  return decisions.map((decided) => {
    const isOfBundle = decided.decision !== "review" && !decided.existingId;
    return isOfBundle ? { ...decided, ...reused, decision: "reused" } : decided;
  });
}

/** What an asset's row keeps, so that the same files are recognised when they come again. */
export interface UploadIdentity {
  /** The sampled fingerprint of an only file. */
  fileHash: string | null;
  /** Stands for the contents of several files, in whatever order. */
  sourceHash: string | null;
}

export function identify(files: readonly Pick<UploadDecision, "fileHash" | "contentHash">[]): UploadIdentity {
  const [first] = files;
  if (files.length === 1) return { fileHash: first!.fileHash, sourceHash: null };
  return { fileHash: null, sourceHash: first ? hashTogether(files.map(({ contentHash }) => contentHash)) : null };
}

async function findBundle(library: Library, { sourceHash }: UploadIdentity): Promise<Candidate | null> {
  if (!sourceHash) return null;
  for (const candidate of findCandidates(library, "sourceHash", sourceHash)) {
    // The asset may have changed since then.
    const contents = await Promise.all(
      parseArr<FileEntry>(candidate.files).map((entry) => hashStoredFile(library, candidate, entry)),
    );
    if (hashTogether(contents) === sourceHash) return candidate;
  }
  return null;
}

function findCandidates({ db }: Library, column: keyof UploadIdentity, hash: string): Candidate[] {
  return db
    .prepare<[string], Candidate>(`
      SELECT id, name, folder, files FROM models
      WHERE ${column} = ? AND +deleted = 0 AND ${HAS_COPIES}
      ORDER BY rowid
    `)
    .all(hash);
}

/** Null for an asset of several files, and when its file is gone. */
async function hashOnlyFile(library: Library, asset: Candidate): Promise<string | null> {
  const [entry, ...others] = parseArr<FileEntry>(asset.files);
  return entry && others.length === 0 ? hashStoredFile(library, asset, entry) : null;
}

async function hashStoredFile({ DIRS }: Library, asset: Candidate, entry: FileEntry): Promise<string | null> {
  const path = findFileToRead(DIRS, asset, entry);
  return path && hashLocalFileContent(path);
}

function hashTogether(contentHashes: readonly (string | null)[]): string {
  return createHash("sha256").update(contentHashes.toSorted().join("\n")).digest("hex");
}

/** Beside the event loop: an upload may be large. */
async function digest(content: Buffer): Promise<string> {
  return Buffer.from(await webcrypto.subtle.digest("SHA-256", content)).toString("hex");
}
