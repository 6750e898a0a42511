import { existsSync, statSync } from "node:fs";
import { resolve } from "node:path";
import { containedPath, isReallyWithin } from "../files/contained-path.ts";

interface PreviewFolders {
  DATA_DIR: string;
  DIRS: { downloads: string };
}

/** A file inside an archive. */
export interface ArchiveMember {
  archivePath: string;
  /** As the archive has it. */
  entryName: string;
}

/** An archive's path and the name of an entry, joined: the page asks for the files inside an archive this way. */
const ADDRESS_SEPARATOR = "::";

/** A failure that lies with the request: routes answer it with this status and its message. */
export const refusal = (statusCode: number, message: string) => Object.assign(new Error(message), { statusCode });

export function isArchiveAddress(path: string): boolean {
  return path.includes(ADDRESS_SEPARATOR);
}

/** The archive that an address names, when it belongs to the library. Whether it has such an entry is left open. */
export function findArchive(address: string, { DATA_DIR, DIRS }: PreviewFolders): ArchiveMember {
  const separator = address.indexOf(ADDRESS_SEPARATOR);
  const archivePath = resolve(address.slice(0, separator));
  // The user may have moved the downloads out of the data folder.
  const isOwn = [DATA_DIR, DIRS.downloads].some((folder) => isReallyWithin(folder, archivePath));
  if (!isOwn) throw refusal(403, "Access denied");
  if (!existsSync(archivePath)) throw refusal(404, "ZIP not found");
  return { archivePath, entryName: address.slice(separator + ADDRESS_SEPARATOR.length) };
}

/** A file of the downloads folder, from its path in it. */
export function findDownload(path: string, { DIRS }: Pick<PreviewFolders, "DIRS">): string {
  const found = pathInDownloads(path, DIRS.downloads);
  if (!statSync(found, { throwIfNoEntry: false })?.isFile()) throw refusal(404, "Not found");
  return found;
}

function pathInDownloads(path: string, downloads: string): string {
  try {
    return containedPath(downloads, path);
  } catch {
    throw refusal(400, "Invalid path");
  }
}
