/** A file inside an archive. Its address, the `archivePath` of an asset's file, is the archive's path, "::" and its name. */
export interface ArchiveMember {
  archivePath: string;
  /** As the archive has it. */
  entryName: string;
}

const SEPARATOR = "::";

/** Null for the path of a file that lies in no archive. */
export function readArchiveAddress(address: string): ArchiveMember | null {
  // Folders and files of the user's may have the separator in their names.
  const ending = /\.zip(?=::)/i.exec(address);
  const end = ending ? ending.index + ending[0].length : address.indexOf(SEPARATOR);
  if (end < 0) return null;
  return { archivePath: address.slice(0, end), entryName: address.slice(end + SEPARATOR.length) };
}

export function archiveAddress({ archivePath, entryName }: ArchiveMember): string {
  return archivePath + SEPARATOR + entryName;
}

/** The path of the archive alone. */
export function archiveOf(address: string): string {
  return readArchiveAddress(address)?.archivePath ?? address;
}

/** The name inside the archive; empty when the address has none. */
export function entryNameOf(address: string | null | undefined): string {
  return readArchiveAddress(address ?? "")?.entryName ?? "";
}
