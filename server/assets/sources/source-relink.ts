import { randomUUID } from "node:crypto";
import { basename, isAbsolute, relative, resolve } from "node:path";
import { archiveAddress, entryNameOf } from "../../../common/archive-address.ts";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { Failure } from "../../../common/failure.ts";
import { fingerprintLocalFile } from "../../files/local-file-identity.ts";
import { type FoundSource, findSources, type MatchMethod, scanFolder } from "./relink-search.ts";
import { isSource, listEntries, type SourcedAsset, sourceEntries, sourceRelativePath } from "./source-entries.ts";
import { type IndexedAsset, inspectSourceReference, labelOf, statState } from "./source-health.ts";

export const SOURCE_RELINK_CONTRACT = "plivora.source-relink.v1";
export const RELINK_CANDIDATE_TTL_MS = 600_000;

/** A place that the user may confirm. It stays here: the page only learns its id and the names of folder and file. */
export interface RelinkCandidate extends FoundSource {
  candidateId: string;
  modelId: string;
  primaryRelativePath: string;
  /** In milliseconds since 1970. */
  expiresAt: number;
}

export interface RelinkPreview {
  contractVersion: typeof SOURCE_RELINK_CONTRACT;
  modelId: string;
  scannedFiles: number;
  truncated: boolean;
  candidates: {
    candidateId: string;
    label: string;
    primaryName: string;
    methods: MatchMethod[];
    matchedFiles: number;
    expectedFiles: number;
    score: number;
    expiresAt: string;
  }[];
  sourcePathsIncluded: false;
}

const MAX_ANSWERED = 10;

const FAILURES = {
  SOURCE_RELINK_NOT_INDEXED: [409, "Only indexed source references can be re-linked."],
  SOURCE_RELINK_ACCESS_DENIED: [403, "The selected folder cannot be read."],
  SOURCE_RELINK_FOLDER_MISSING: [404, "The selected folder does not exist."],
  SOURCE_RELINK_IDENTITY_MISSING: [409, "This source reference has no file identity to match."],
  SOURCE_RELINK_CANDIDATE_EXPIRED: [409, "The re-link candidate expired. Scan the source folder again."],
  SOURCE_RELINK_CANDIDATE_MISSING: [409, "The selected source is no longer available."],
  SOURCE_RELINK_IDENTITY_CHANGED: [409, "The selected source no longer matches the imported file identity."],
  SOURCE_RELINK_INCOMPLETE: [409, "The selected folder does not contain a complete matching source set."],
} as const;

export function relinkFailure(code: keyof typeof FAILURES): Failure {
  const [statusCode, message] = FAILURES[code];
  return new Failure(statusCode, message, { code });
}

/** Looks for the sources of an asset in a folder that the user has chosen. */
export async function searchSources(asset: IndexedAsset & { id: string }, rootPath: string) {
  if (asset.storageMode !== "index") throw relinkFailure("SOURCE_RELINK_NOT_INDEXED");
  const chosen = await requireFolder(rootPath.trim());
  const sources = sourceEntries(asset);
  if (sources.length === 0) throw relinkFailure("SOURCE_RELINK_IDENTITY_MISSING");
  const scan = await scanFolder(chosen);
  const found = await findSources(scan, chosen, sources, asset.fileHash);
  const expiresAt = Date.now() + RELINK_CANDIDATE_TTL_MS;
  const candidates: RelinkCandidate[] = found.map((source) => ({
    ...source,
    candidateId: randomUUID(),
    modelId: asset.id,
    primaryRelativePath: relative(source.root, source.primaryPath),
    expiresAt,
  }));
  return { candidates, preview: previewOf(asset.id, scan, candidates) };
}

/** Answers how the asset would refer to the confirmed place, once more made sure that everything is there. */
export async function relinkAsset<Asset extends IndexedAsset>(asset: Asset, candidate: RelinkCandidate) {
  await requireSameIdentity(asset, candidate);
  const relinked = { ...asset, folder: candidate.root, files: JSON.stringify(relinkEntries(asset, candidate)) };
  const { status } = await inspectSourceReference(relinked);
  if (status !== "healthy") throw relinkFailure("SOURCE_RELINK_INCOMPLETE");
  return relinked;
}

/** A path that isn't absolute would mean a folder of the server's own. */
async function requireFolder(path: string): Promise<string> {
  const found = isAbsolute(path) ? await statState(path) : "missing";
  if (found === "inaccessible") throw relinkFailure("SOURCE_RELINK_ACCESS_DENIED");
  if (found === "missing" || !found.isDirectory()) throw relinkFailure("SOURCE_RELINK_FOLDER_MISSING");
  return resolve(path);
}

function previewOf(
  modelId: string,
  { files, truncated }: { files: readonly unknown[]; truncated: boolean },
  found: readonly RelinkCandidate[],
): RelinkPreview {
  const candidates = found.map(({ root, primaryPath, expiresAt, ...candidate }) => ({
    candidateId: candidate.candidateId,
    label: labelOf(root),
    primaryName: basename(primaryPath),
    methods: candidate.methods,
    matchedFiles: candidate.matchedFiles,
    expectedFiles: candidate.expectedFiles,
    score: candidate.score,
    expiresAt: new Date(expiresAt).toISOString(),
  }));
  candidates.sort(
    (one, other) =>
      other.score - one.score || other.matchedFiles - one.matchedFiles || one.label.localeCompare(other.label),
  );
  return {
    contractVersion: SOURCE_RELINK_CONTRACT,
    modelId,
    scannedFiles: files.length,
    truncated,
    candidates: candidates.slice(0, MAX_ANSWERED),
    sourcePathsIncluded: false,
  };
}

async function requireSameIdentity(asset: IndexedAsset, { primaryPath, methods }: RelinkCandidate): Promise<void> {
  const found = await statState(primaryPath);
  if (typeof found === "string" || !found.isFile()) throw relinkFailure("SOURCE_RELINK_CANDIDATE_MISSING");
  const [primary] = sourceEntries(asset);
  const hasSameSize = !!primary && (primary.size === null || primary.size === found.size);
  const isSame = asset.fileHash
    ? (await fingerprintLocalFile(primaryPath)) === asset.fileHash
    : methods.includes("relative_path") && hasSameSize;
  if (!isSame) throw relinkFailure("SOURCE_RELINK_IDENTITY_CHANGED");
}

/** The main source is the file that was matched; the others lie in the new folder as they did in the old one. */
function relinkEntries(asset: SourcedAsset, { root, primaryRelativePath }: RelinkCandidate): AssetFileEntry[] {
  const entries = listEntries(asset);
  const pathOf = (entry: AssetFileEntry) => sourceRelativePath(asset, entry);
  const primary = entries.filter(isSource).map(pathOf).find(Boolean);
  return entries.map((entry) => {
    const formerPath = pathOf(entry);
    if (!isSource(entry) || !formerPath) return entry; // a copy of the library's own
    const relativePath = formerPath === primary ? primaryRelativePath : formerPath;
    if (!entry.archivePath) return { ...entry, relativePath };
    const member = { archivePath: resolve(root, relativePath), entryName: entryNameOf(entry.archivePath) };
    return { ...entry, archivePath: archiveAddress(member), relativePath };
  });
}
