import { groupBy } from "../../assets/group-by.ts";
import { findFileToRead } from "../../files/asset-files.ts";
import { fingerprintLocalFile, hashLocalFileContent } from "../../files/local-file-identity.ts";
import type { CatalogRecord } from "../import-dedup-policy.ts";
import { measureSizes } from "./file-sizes.ts";
import { recordFiles } from "./verified-content-match.ts";

type Folders = { downloads: string };

/** A file of a unit, or of an asset. */
interface MeasuredFile {
  size: number;
  /** Null when it is gone. */
  locate(): string | null;
  /** The same for equal files, once somebody has asked; null when it can't be read. */
  identity?: string | null;
}

/** The files of assets by their sizes: those of a bundle are compared with one another again and again. */
const heldFiles = new WeakMap<CatalogRecord, Map<number, MeasuredFile[]>>();

/**
 * Of the assets that begin with the same file as a unit, those that seem to hold its other files, too. The same licence,
 * guide or base lies in every folder of a bundle, and a large and a small version of a model are equally long. So sizes
 * have to fit, and the largest of the other files has to be there. To read all of them would take far too long.
 */
export async function findLikelyCopies(
  dirs: Folders,
  filePaths: readonly string[],
  twins: readonly CatalogRecord[],
): Promise<readonly CatalogRecord[]> {
  if (filePaths.length === 1 || twins.length === 0) return twins;
  const [first, ...others] = await measure(filePaths);
  others.sort((one, other) => other.size - one.size);
  return findHolders(dirs, twins, [...others, first!], others.slice(0, 1), fingerprintLocalFile);
}

/** The assets that hold every file of a unit, byte by byte. */
export async function findProvenCopies(
  dirs: Folders,
  filePaths: readonly string[],
  twins: readonly CatalogRecord[],
): Promise<readonly CatalogRecord[]> {
  if (twins.length === 0) return twins;
  const files = await measure(filePaths);
  return findHolders(dirs, twins, files, files, hashLocalFileContent);
}

/** The records with files of all these sizes, among them the compared ones. */
async function findHolders(
  dirs: Folders,
  records: readonly CatalogRecord[],
  files: readonly MeasuredFile[],
  compared: readonly MeasuredFile[],
  identify: (path: string) => Promise<string | null>,
): Promise<CatalogRecord[]> {
  const ofSize = [...groupBy(files, ({ size }) => size)];
  const holders: CatalogRecord[] = [];
  // A bundle of thousands makes millions of pairs: nothing is awaited here that is known already.
  for (const record of records) {
    const held = heldFiles.get(record) ?? (await listHeldFiles(dirs, record));
    if (!ofSize.every(([size, { length }]) => (held.get(size)?.length ?? 0) >= length)) continue;
    for (const file of compared) {
      if (file.identity === undefined) await learnIdentity(file);
      for (const one of held.get(file.size)!) if (one.identity === undefined) await learnIdentity(one);
    }
    if (compared.every((file) => held.get(file.size)!.some((one) => isEqual(one, file)))) holders.push(record);
  }
  return holders;

  async function learnIdentity(file: MeasuredFile): Promise<void> {
    const path = file.locate();
    file.identity = path && (await identify(path));
  }
}

function isEqual(one: MeasuredFile, other: MeasuredFile): boolean {
  return Boolean(one.identity) && one.identity === other.identity;
}

/** The members of an archive are no files of their own. */
async function listHeldFiles(dirs: Folders, record: CatalogRecord): Promise<Map<number, MeasuredFile[]>> {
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
