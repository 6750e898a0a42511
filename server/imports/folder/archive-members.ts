import { archiveAddress } from "../../../common/archive-address.ts";
import { extToType } from "../../../common/asset-types.ts";
import { type ArchiveEntry, openLargeArchive } from "../../files/archive-reader.ts";
import { isIgnorableImportPath } from "../../files/import-file-filter.ts";
import { chooseCoverImage, extract3mfThumb, MAX_INLINE_ARCHIVE_INSPECTION_BYTES } from "./cover-choice.ts";
import { extensionOf } from "./folder-inventory.ts";
import type { UnitFileEntry } from "./unit-files.ts";

export interface ArchiveMember {
  name: string;
  /** The archive's path, "::" and the member's path in it. */
  archivePath: string;
  /** Unpacked. */
  size: number;
  read: ArchiveEntry<Promise<Buffer>>["read"];
}

/** An archive without any of these is kept as one file, whatever else is in it. */
const LISTED_FORMATS = ["stl", "3mf", "obj", "step", "stp", "pdf", "ptf", "xlsx", "csv"];

/**
 * The files in a ZIP archive, for an asset that lists them. Null when the archive is an asset of one file: it holds
 * nothing to list, can't be read, or is too large to look into.
 */
export async function listArchiveMembers(
  archivePath: string,
  archiveBytes: number,
  /** Where the archive will lie. */
  finalPath = archivePath,
): Promise<ArchiveMember[] | null> {
  if (archiveBytes > MAX_INLINE_ARCHIVE_INSPECTION_BYTES) return null;
  try {
    const { entries } = await openLargeArchive(archivePath);
    const files = entries.filter(({ name, isDirectory }) => !isDirectory && !isIgnorableImportPath(name));
    if (!files.some(({ name }) => LISTED_FORMATS.includes(extensionOf(name)))) return null;
    return files.map(({ name, expandedBytes, read }) => ({
      name: name.split(/[/\\]/).at(-1)!,
      archivePath: archiveAddress({ archivePath: finalPath, entryName: name }),
      size: expandedBytes,
      read,
    }));
  } catch {
    return null;
  }
}

/** The file entries of an asset that is made of one archive. Only a copy has an entry of its own beside its members. */
export function archiveEntries(archive: UnitFileEntry, members: readonly ArchiveMember[] | null): UnitFileEntry[] {
  if (!members) return [{ ...archive, opaqueArchive: true }];
  const downloaded = archive.downloaded;
  const listed = members.map(({ name, archivePath, size }) => {
    return { name, archivePath, size, type: extToType(name), downloaded };
  });
  return downloaded ? [{ ...archive, originalArchive: true }, ...listed] : listed;
}

/** The picture of the first 3MF file in an archive, else the picture in it that looks most like a cover. */
export async function findArchiveCover(members: readonly ArchiveMember[]): Promise<Buffer | null> {
  if (members.some(({ size }) => size > MAX_INLINE_ARCHIVE_INSPECTION_BYTES)) return null;
  try {
    const packed = members.find(({ name }) => extensionOf(name) === "3mf");
    const thumbnail = packed && (await extract3mfThumb(await packed.read(MAX_INLINE_ARCHIVE_INSPECTION_BYTES)));
    if (thumbnail) return thumbnail;
    return (await chooseCoverImage(members)?.read(MAX_INLINE_ARCHIVE_INSPECTION_BYTES)) ?? null;
  } catch {
    return null; // a damaged archive is imported all the same
  }
}
