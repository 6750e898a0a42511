import type { Stats } from "node:fs";
import { stat } from "node:fs/promises";
import { basename, parse, resolve } from "node:path";
import type { ModelRow } from "../../db/asset-record.ts";
import { fingerprintLocalFile } from "../../files/local-file-identity.ts";
import { type SourcedAsset, type SourceEntry, sourceEntries, sourcePath } from "./source-entries.ts";

export const SOURCE_HEALTH_CONTRACT = "plivora.source-health.v1";

/** An asset whose files may stay where the user keeps them. */
export type IndexedAsset = SourcedAsset & Pick<ModelRow, "storageMode" | "fileHash">;

type SourceVerdict = "managed" | "invalid_reference" | "offline" | "inaccessible" | "missing" | "changed" | "healthy";
type FileStatus = "available" | "changed" | "missing" | "inaccessible" | "invalid_reference";

interface CheckedFile {
  name: string;
  status: FileStatus;
}

/** Whether the sources of an asset are there and unchanged. It names no local path. */
export interface SourceHealthReport {
  contractVersion: typeof SOURCE_HEALTH_CONTRACT;
  /** False for an asset whose files the library has copied. */
  applicable: boolean;
  status: SourceVerdict;
  checkedAt: string;
  sourceLabel?: string | null;
  expectedFiles: number;
  availableFiles: number;
  missingFiles: number;
  changedFiles: number;
  /** Empty when it didn't come to looking at the files. */
  files?: CheckedFile[];
}

const NO_FILES = { expectedFiles: 0, availableFiles: 0, missingFiles: 0, changedFiles: 0 };

/** Looks at the sources and stores nothing. */
export async function inspectSourceReference(asset: IndexedAsset): Promise<SourceHealthReport> {
  const start = { contractVersion: SOURCE_HEALTH_CONTRACT, checkedAt: new Date().toISOString() } as const;
  if (asset.storageMode !== "index") return { ...start, applicable: false, status: "managed", ...NO_FILES };
  const folder = asset.folder?.trim();
  const sources = sourceEntries(asset);
  const obstacle = folder && sources.length > 0 ? await findObstacle(folder) : "invalid_reference";
  const files = folder && !obstacle ? await checkFiles(folder, sources, asset.fileHash) : [];
  const count = (...wanted: FileStatus[]) => files.filter(({ status }) => wanted.includes(status)).length;
  return {
    ...start,
    applicable: true,
    status: obstacle ?? verdictOf(files),
    sourceLabel: folder ? labelOf(folder) : null,
    expectedFiles: sources.length,
    availableFiles: count("available"),
    missingFiles: count("missing", "invalid_reference"),
    changedFiles: count("changed"),
    files,
  };
}

/** The name by which the user knows a folder. */
export function labelOf(folder: string): string {
  const path = resolve(folder);
  return basename(path) || parse(path).root;
}

/** The file status of a path, or why there is none. */
export async function statState(path: string): Promise<Stats | "inaccessible" | "missing"> {
  try {
    return await stat(path);
  } catch (error) {
    return ["EACCES", "EPERM"].includes((error as NodeJS.ErrnoException).code ?? "") ? "inaccessible" : "missing";
  }
}

/** What keeps us from looking at the files at all. */
async function findObstacle(folder: string): Promise<SourceVerdict | null> {
  const drive = await statState(parse(resolve(folder)).root);
  if (typeof drive === "string") return drive === "missing" ? "offline" : drive;
  const found = await statState(folder);
  if (typeof found === "string") return found;
  return found.isDirectory() ? null : "missing";
}

async function checkFiles(
  folder: string,
  sources: readonly SourceEntry[],
  fileHash: string | null,
): Promise<CheckedFile[]> {
  const files: CheckedFile[] = [];
  for (const source of sources) files.push({ name: source.name, status: await checkFile(folder, source) });
  const isWorthReading = files.every(({ status }) => status !== "changed") && files.some(isAvailable);
  if (fileHash && isWorthReading && (await hasOtherContent(folder, sources[0]!, fileHash))) {
    files[0]!.status = "changed";
  }
  return files;
}

async function checkFile(folder: string, { relativePath, size }: SourceEntry): Promise<FileStatus> {
  const path = sourcePath(folder, relativePath);
  if (!path) return "invalid_reference";
  const found = await statState(path);
  if (typeof found === "string") return found;
  if (!found.isFile()) return "missing";
  return size === null || size === found.size ? "available" : "changed";
}

async function hasOtherContent(folder: string, { relativePath }: SourceEntry, fileHash: string): Promise<boolean> {
  const path = sourcePath(folder, relativePath);
  const fingerprint = path && (await fingerprintLocalFile(path));
  return Boolean(fingerprint) && fingerprint !== fileHash;
}

function isAvailable({ status }: CheckedFile): boolean {
  return status === "available";
}

function verdictOf(files: readonly CheckedFile[]): SourceVerdict {
  const has = (...wanted: FileStatus[]) => files.some(({ status }) => wanted.includes(status));
  if (has("inaccessible")) return "inaccessible";
  if (has("missing", "invalid_reference")) return "missing";
  return has("changed") ? "changed" : "healthy";
}
