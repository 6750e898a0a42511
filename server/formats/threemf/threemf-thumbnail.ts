import { join } from "node:path";
import { findOwnFile } from "../../files/asset-files.ts";
import { findEncodedFile } from "../../files/encoded-name.ts";
import { unescapeXml } from "../xml-scan.ts";
import { type CachedArchive, getCachedZip } from "../zip-cache.ts";

/** Where slicers put the picture of a whole plate, the best one first. */
const THUMBNAILS = [
  "Auxiliaries/.thumbnails/thumbnail_middle.png",
  "Auxiliaries/.thumbnails/thumbnail_3mf.png",
  "Auxiliaries/.thumbnails/thumbnail_small.png",
  "Metadata/plate_1.png",
  "Metadata/thumbnail.png",
  "Thumbnails/thumbnail.png",
  "thumbnail/thumbnail.png",
  "Metadata/plate_no_light_1.png",
];

const MAX_THUMBNAIL_BYTES = 64 * 1024 * 1024;
const MAX_RELATIONS_BYTES = 1024 * 1024;

/** The picture in a 3MF file of the library, given by its asset's folder and its name in it; null when it has none. */
export async function extract3mfThumb(
  DIRS: { downloads: string },
  folder: string | undefined,
  localName: string,
): Promise<Buffer | null> {
  try {
    const path =
      findOwnFile(DIRS, { folder }, { localName, downloaded: true }) ??
      (await findEncodedFile(DIRS.downloads, join(folder ?? "", localName)));
    if (!path || !/\.3mf$/i.test(path)) return null;
    const zip = await getCachedZip(path);
    const name = THUMBNAILS.find((place) => zip.find(place)) ?? (await findRelatedThumbnail(zip)) ?? "";
    return (await zip.find(name)?.read(MAX_THUMBNAIL_BYTES)) ?? null;
  } catch {
    return null; // a damaged package has no picture to show either
  }
}

/** The thumbnail that the package's own list of relations names. */
async function findRelatedThumbnail(zip: CachedArchive): Promise<string | undefined> {
  const relations = await zip.find("_rels/.rels")?.read(MAX_RELATIONS_BYTES);
  const thumbnails = [...(relations?.toString("utf8") ?? "").matchAll(/<Relationship(\s[^<>]*)/gi)].flatMap(
    ([, attributes]) => {
      const type = /\sType="[^"]*\/thumbnail"/i.exec(attributes!);
      const target = /\sTarget="([^"]+)"/i.exec(attributes!);
      return type && target ? [{ name: target[1]!, isTypeFirst: type.index < target.index }] : [];
    },
  );
  const thumbnail = thumbnails.find(({ isTypeFirst }) => isTypeFirst) ?? thumbnails[0];
  return thumbnail && unescapeXml(thumbnail.name).replace(/^\//, "");
}
