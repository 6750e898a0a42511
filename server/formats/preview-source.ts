import { existsSync, statSync } from "node:fs";
import { resolve } from "node:path";
import { type ArchiveMember, readArchiveAddress } from "../../common/archive-address.ts";
import { Failure } from "../../common/failure.ts";
import { containedPath, isReallyWithin } from "../files/contained-path.ts";
import { findEncodedFile } from "../files/encoded-name.ts";

interface PreviewFolders {
  DATA_DIR: string;
  DIRS: { downloads: string };
}

export function isArchiveAddress(path: string): boolean {
  return readArchiveAddress(path) !== null;
}

/** The archive that an address names, when it belongs to the library. Whether it has such an entry is left open. */
export function findArchive(address: string, { DATA_DIR, DIRS }: PreviewFolders): ArchiveMember {
  const member = readArchiveAddress(address) ?? { archivePath: address, entryName: "" };
  const archivePath = resolve(member.archivePath);
  // The user may have moved the downloads out of the data folder.
  const isOwn = [DATA_DIR, DIRS.downloads].some((folder) => isReallyWithin(folder, archivePath));
  if (!isOwn) throw new Failure(403, "Access denied");
  if (!existsSync(archivePath)) throw new Failure(404, "ZIP not found");
  return { archivePath, entryName: member.entryName };
}

/** A file of the downloads folder, from its path in it. */
export async function findDownload(path: string, { DIRS }: Pick<PreviewFolders, "DIRS">): Promise<string> {
  const named = pathInDownloads(path, DIRS.downloads);
  const found = existsSync(named) ? named : await findEncodedFile(DIRS.downloads, path);
  if (!found || !statSync(found, { throwIfNoEntry: false })?.isFile()) throw new Failure(404, "Not found");
  return found;
}

function pathInDownloads(path: string, downloads: string): string {
  try {
    return containedPath(downloads, path);
  } catch {
    throw new Failure(400, "Invalid path");
  }
}
