import { join } from "node:path";
import type { AssetFileEntry } from "../../common/asset-file-entry.ts";
import { createDistinctNames } from "../files/free-name.ts";
import { type DownloadLibrary, downloadPicture } from "../imports/remote/remote-download.ts";

export type FetchFolder = ReturnType<typeof openFetchFolder>;

/** The new folder that a model's files are fetched into. None takes the place of another, whatever their sites call them. */
export function openFetchFolder(path: string) {
  const nameFile = createDistinctNames();
  return { path, nameFile, fetchFile, fetchPicture };

  /** Answers the file's name in the folder, or null when it can't be had. */
  function fetchFile(wantedName: string, download: (path: string) => Promise<unknown>): Promise<string | null> {
    const localName = nameFile(wantedName);
    return unlessRefused(async () => {
      await download(join(path, localName));
      return localName;
    });
  }

  /** The same for a cover or another picture, whose site may answer a web page in its place. */
  async function fetchPicture(
    downloads: DownloadLibrary,
    wantedName: string,
    address: string | null | undefined,
  ): Promise<string | null> {
    if (!address) return null;
    const localName = nameFile(wantedName);
    return (await downloadPicture(downloads, address, join(path, localName), ["*"])) ? localName : null;
  }
}

/** One of a model's files that has arrived. */
export function fetchedFile(localName: string, size: number, name = localName): AssetFileEntry {
  return { name, downloaded: true, localName, size };
}

/**
 * What a model can do without: null when its site doesn't give it. A full disk is no such reason. It would leave an asset
 * without files, which the next attempt takes for the whole model.
 */
export async function unlessRefused<Result>(work: () => Promise<Result>): Promise<Result | null> {
  try {
    return await work();
  } catch (error) {
    if (DISK_FULL.includes((error as NodeJS.ErrnoException).code)) throw error;
    return null;
  }
}

const DISK_FULL: readonly unknown[] = ["ENOSPC", "EDQUOT"];
