import { stat } from "node:fs/promises";
import { basename } from "node:path";
import { archiveOf } from "../../../common/archive-address.ts";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import type { AssetRecord } from "../../db/asset-record.ts";
import { findArchiveToRead, findFileToRead, isManagedFolder } from "../../files/asset-files.ts";

/** A file that goes into a product's package. */
export interface Attachment {
  /** The asset whose file it is. */
  assetId: string;
  /** What the user calls it. */
  name: string;
  /** What it is called on disk, if it is a copy of the library's. */
  localName?: string | null;
  role?: string;
  /** Null when it isn't there. */
  filePath: string | null;
  bytes: number;
}

/**
 * The files of an asset, its copies and the user's own alike. What lies inside an archive comes with it, once. Files
 * that are still on the web aren't part of a package.
 */
export async function listAttachments(dirs: { downloads: string }, asset: AssetRecord): Promise<Attachment[]> {
  const attachments: Attachment[] = [];
  const hasOwnArchive = asset.files.some(({ originalArchive }) => originalArchive);
  const archives = new Set<string>();
  for (const [index, entry] of asset.files.entries()) {
    if (isInArchive(entry)) {
      const archive = archiveOf(entry.archivePath!);
      if (hasOwnArchive || archives.has(archive)) continue;
      archives.add(archive);
      await add({ name: basename(archive) }, findArchiveToRead(dirs, asset, entry));
    } else if (!isOnWeb(asset, entry)) {
      const { localName, role } = entry;
      const name = entry.name || localName || `asset_${index + 1}.bin`;
      await add({ name, localName, role }, findFileToRead(dirs, asset, entry));
    }
  }
  return attachments;

  async function add(file: Pick<Attachment, "name" | "localName" | "role">, filePath: string | null): Promise<void> {
    const found = filePath === null ? null : await stat(filePath).catch(() => null);
    const place = found?.isFile() ? { filePath, bytes: found.size } : { filePath: null, bytes: 0 };
    attachments.push({ assetId: asset.id, ...file, ...place });
  }
}

function isInArchive({ archivePath, localName }: AssetFileEntry): boolean {
  return Boolean(archivePath) && !localName;
}

/** An asset that was indexed in place lists files without a copy, too. */
function isOnWeb({ folder }: AssetRecord, { localName, downloaded, url }: AssetFileEntry): boolean {
  if (localName || downloaded) return false;
  return Boolean(url) || !folder || isManagedFolder(folder);
}
