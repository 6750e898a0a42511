import { createHash } from "node:crypto";
import { mkdir, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type ArchiveMember, archiveAddress } from "../../common/archive-address.ts";
import { safeJoin } from "../files/contained-path.ts";
import { renameWhenFree } from "../files/held-files.ts";
import { nameOnAnyDisk } from "../files/name-spelling.ts";
import { temporaryPath } from "../files/temporary-file.ts";
import { openDragFolder } from "./drag-folder.ts";

/** Which entry each name in the drag folder stands for. The names are as on any disk. */
const owners = new Map<string, string>();

/** The last part of an entry's name. */
export function baseNameOf(entryName: string): string {
  return entryName.slice(Math.max(entryName.lastIndexOf("/"), entryName.lastIndexOf("\\")) + 1);
}

/**
 * Writes the content of an archive's entry as a file that can be dragged out of the window, and answers its path.
 * The page remembers that path, so it must go on standing for this entry: a second one of the same name gets a folder
 * of its own.
 */
export async function writeDragFile(
  { archivePath, entryName }: ArchiveMember,
  content: AsyncIterable<Buffer>,
): Promise<string> {
  const name = baseNameOf(entryName);
  const address = archiveAddress({ archivePath, entryName });
  const commonName = nameOnAnyDisk(name);
  if (!owners.has(commonName)) owners.set(commonName, address);

  const dragFolder = openDragFolder(tmpdir());
  const folder = owners.get(commonName) === address ? dragFolder : join(dragFolder, digest(address));
  const path = safeJoin(folder, name);
  await mkdir(folder, { recursive: true });
  // Another program may still be reading what was dragged out before: it keeps that.
  const temporary = temporaryPath(folder);
  try {
    await writeFile(temporary, content, { flag: "wx" });
    await renameWhenFree(temporary, path);
  } catch (error) {
    await rm(temporary, { force: true });
    throw error;
  }
  return path;
}

function digest(address: string): string {
  return createHash("sha256").update(address).digest("hex").slice(0, 16);
}
