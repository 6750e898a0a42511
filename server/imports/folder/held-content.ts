import { createHash } from "node:crypto";
import { groupBy } from "../../assets/group-by.ts";
import { findFileToRead } from "../../files/asset-files.ts";
import { readFileStates } from "../../files/file-state.ts";
import { fingerprintLocalFile, LOCAL_FILE_FINGERPRINT_CHUNK } from "../../files/local-file-identity.ts";
import { haveSameContent } from "../../files/same-content.ts";
import type { CatalogRecord } from "../import-dedup-policy.ts";
import { measureSizes } from "./file-sizes.ts";
import { sideBySide } from "./side-by-side.ts";
import { recordFiles } from "./verified-content-match.ts";

type Folders = { downloads: string };

/** A file of a unit, or of an asset. */
interface MeasuredFile {
  size: number;
  /** Null when it is gone. */
  locate(): string | null;
  /** Missing until somebody asks; null when it can't be read. */
  fingerprint?: string | null;
}

type FilesBySize = Map<number, MeasuredFile[]>;

/** The files of assets: those of a bundle are compared with one another again and again. */
const heldFiles = new WeakMap<CatalogRecord, FilesBySize>();

/**
 * What was compared and found to be there, as the files were then. Each answer of the user has the plan made anew, and the
 * import looks once more: nobody should wait each time until a whole collection has been read.
 */
const proven = new Set<string>();
const MAX_PROVEN = 100_000;

/**
 * Of the assets that begin with the same file as a unit, the first that holds all of its files, byte by byte. Less proves
 * nothing: the same licence or base lies in every folder of a bundle, a large and a small version of a model are equally
 * long, and so is a part whose hole was moved.
 */
export async function findHolder(
  dirs: Folders,
  filePaths: readonly string[],
  twins: readonly CatalogRecord[],
): Promise<CatalogRecord | null> {
  if (twins.length === 0) return null;
  const files = await measure(filePaths);
  const ofSize = [...groupBy(files, ({ size }) => size)];
  // It tells most of them apart. The first is known to be alike.
  const telling = files.slice(1).reduce((one, other) => (other.size > one.size ? other : one), files[1] ?? files[0]!);
  for (const record of twins) {
    // A bundle of thousands makes millions of pairs: nothing is awaited here that is known already.
    const held = heldFiles.get(record) ?? (await listHeldFiles(dirs, record));
    if (!ofSize.every(([size, { length }]) => (held.get(size)?.length ?? 0) >= length)) continue;
    if (files.some((file) => isKnownToLack(held.get(file.size)!, file))) continue;
    const ofSameSize = held.get(telling.size)!;
    if (isUnknown(telling) || ofSameSize.some(isUnknown)) await takeSamples([telling, ...ofSameSize]);
    if (ofSameSize.some((one) => isAlike(one, telling)) && (await isProvenToHold(held, files))) return record;
  }
  return null;
}

async function isProvenToHold(held: FilesBySize, files: readonly MeasuredFile[]): Promise<boolean> {
  const before = await describeStates(held, files);
  if (proven.has(before)) return true;
  // Reading may take long: what is written meanwhile mustn't be left out.
  if (!(await holdsAll(held, files)) || (await describeStates(held, files)) !== before) return false;
  if (proven.size >= MAX_PROVEN) proven.clear();
  proven.add(before);
  return true;
}

/** Files are read whole only once samples of all have been found to be alike. */
async function holdsAll(held: FilesBySize, files: readonly MeasuredFile[]): Promise<boolean> {
  const sizes = [...new Set(files.map(({ size }) => size))];
  await takeSamples([...files, ...sizes.flatMap((size) => held.get(size)!)]);
  const pairs = files.map((file) => [file, held.get(file.size)!.filter((one) => isAlike(one, file))] as const);
  if (pairs.some(([, alike]) => alike.length === 0)) return false;
  for (const [file, alike] of pairs) if (!(await isAmong(alike, file))) return false;
  return true;
}

/** Samples that were taken before tell a pair apart without another look at the disk. */
function isKnownToLack(held: readonly MeasuredFile[], file: MeasuredFile): boolean {
  return !isUnknown(file) && !held.some((one) => isUnknown(one) || isAlike(one, file));
}

function isUnknown({ fingerprint }: MeasuredFile): boolean {
  return fingerprint === undefined;
}

function isAlike(one: MeasuredFile, other: MeasuredFile): boolean {
  return Boolean(one.fingerprint) && one.fingerprint === other.fingerprint;
}

async function takeSamples(files: readonly MeasuredFile[]): Promise<void> {
  await sideBySide(files.filter(isUnknown), async (file) => {
    const path = file.locate();
    file.fingerprint = path && (await fingerprintLocalFile(path));
  });
}

async function isAmong(alike: readonly MeasuredFile[], file: MeasuredFile): Promise<boolean> {
  if (file.size <= LOCAL_FILE_FINGERPRINT_CHUNK) return true; // the sample was the whole file
  for (const one of alike) if (await haveSameContent(one.locate()!, file.locate()!)) return true;
  return false;
}

async function describeStates(held: FilesBySize, files: readonly MeasuredFile[]): Promise<string> {
  const paths = [...files, ...[...held.values()].flat()].map((file) => file.locate() ?? "");
  const states = await sideBySide(paths, async (path) => readFileStates([path]));
  return createHash("sha256")
    .update(JSON.stringify([files.length, paths, states]))
    .digest("base64");
}

/** The members of an archive are no files of their own. */
async function listHeldFiles(dirs: Folders, record: CatalogRecord): Promise<FilesBySize> {
  const stored = recordFiles(record)
    .filter(({ archivePath }) => !archivePath)
    .map((entry) => ({ size: Number(entry.size), locate: () => findFileToRead(dirs, record, entry) }));
  const bySize = groupBy([...(await measure(record.previewFilePaths)), ...stored], ({ size }) => size);
  heldFiles.set(record, bySize);
  return bySize;
}

async function measure(paths: readonly string[]): Promise<MeasuredFile[]> {
  const sizes = await measureSizes(paths);
  return paths.map((path, index) => ({ size: sizes[index]!, locate: () => path }));
}
