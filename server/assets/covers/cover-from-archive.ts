import { existsSync } from "node:fs";
import { readArchiveAddress } from "../../../common/archive-address.ts";
import { Failure } from "../../../common/failure.ts";
import type { ThinAssetRecord } from "../../db/asset-record.ts";
import { isIgnorableImportPath } from "../../files/import-file-filter.ts";
import { getCachedZip } from "../../formats/zip-cache.ts";
import { type CoverLibrary, writeFirstCover } from "./cover-writer.ts";

const PICTURE_NAME = /\.(jpe?g|png|webp)$/i;

/** No real cover is larger, and the whole picture has to fit into memory. */
const MAX_PICTURE_BYTES = 100 * 1024 * 1024;

const noPicture = () => new Failure(404, "No image in ZIP");
const noArchive = () => new Failure(404, "ZIP not found");
const noEntry = () => new Failure(404, "Entry not found in ZIP");

/** Makes the first picture in an asset's archive its cover, and answers the cover's name. */
export async function takeCoverFromArchive(
  library: CoverLibrary,
  { id, files }: Pick<ThinAssetRecord, "id" | "files">,
): Promise<string | null> {
  const picture = files
    .map(({ archivePath = "" }) => readArchiveAddress(archivePath))
    .find((member) => member && isPicture(member.entryName));
  if (!picture) throw noPicture();
  if (!existsSync(picture.archivePath)) throw noArchive();
  const entry = (await getCachedZip(picture.archivePath)).find(picture.entryName);
  if (!entry) throw noEntry();
  return writeFirstCover(library, id, await entry.read(MAX_PICTURE_BYTES));
}

/** Whether a file of that name, in an archive or not, can be a cover. */
export function isPicture(name: string): boolean {
  return PICTURE_NAME.test(name) && !isIgnorableImportPath(name);
}
