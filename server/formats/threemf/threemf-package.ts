import { type Archive, openArchive, openLargeArchive } from "../../files/archive-reader.ts";

/** A 3MF file, or one that lies in another archive: then `entry` is its name there. */
export interface PackagePlace {
  path: string;
  entry?: string;
}

export const ENTRY_MISSING = "THREEMF_ENTRY_MISSING";

const MAX_PACKAGE_BYTES = 1024 * 1024 * 1024;

export async function openPackage({ path, entry }: PackagePlace): Promise<Archive> {
  if (!entry) return openArchive(path);
  const outer = await openLargeArchive(path);
  const packed = outer.find(entry);
  if (!packed) throw new Error(ENTRY_MISSING);
  return openArchive(await packed.read(MAX_PACKAGE_BYTES));
}
