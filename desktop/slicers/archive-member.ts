import { randomUUID } from "node:crypto";
import { mkdirSync } from "node:fs";
import { rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { readArchiveAddress } from "../../common/archive-address.ts";
import { requireDeclaredSize } from "../../server/files/archive-reader.ts";
import { ARCHIVE_SAFETY_DEFAULTS } from "../../server/files/archive-safety.ts";
import { baseNameOf } from "../../server/formats/drag-file.ts";
import { openDragFolder } from "../../server/formats/drag-folder.ts";
import { getCachedZip } from "../../server/formats/zip-cache.ts";
import type { DesktopContext } from "../desktop-context.ts";
import { desktopPathSyntax } from "../desktop-targets.ts";
import type { Sender } from "../toolkit/platform.ts";

/**
 * Unpacks a file, named by its archive address, and answers where it lies now. Null when the archive has no such file or
 * the user doesn't allow to read it.
 */
export async function extractArchiveMember(
  from: Sender,
  address: string,
  { grants, folders }: Pick<DesktopContext, "grants" | "folders">,
): Promise<string | null> {
  const member = readArchiveAddress(address);
  if (!member) return null;
  const { archivePath, entryName } = member;
  const archive = await grants.authorizeDesktopTarget(from, archivePath, "file", "archive");
  const entry = archive && (await getCachedZip(archive)).find(entryName);
  if (!entry) return null;
  requireDeclaredSize(entry, ARCHIVE_SAFETY_DEFAULTS.maxEntryBytes);
  const path = desktopExtractionFile(folders.temp, entryName);
  try {
    await writeFile(path, entry.streamAsDeclared(), { flag: "wx" });
  } catch (error) {
    await rm(dirname(path), { recursive: true, force: true });
    throw error;
  }
  return path;
}

/** A new place each time: another program may still be reading what was dragged there before. */
function desktopExtractionFile(tempFolder: string, entryName: string): string {
  const folder = join(openDragFolder(tempFolder), randomUUID());
  const name = baseNameOf(entryName);
  const path = join(folder, name);
  if (["", ".", ".."].includes(name) || !desktopPathSyntax(path)) throw new Error("EXTRACTION_NAME");
  mkdirSync(folder);
  return path;
}
