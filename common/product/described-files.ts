import { textOf } from "./loose-values.ts";

/** By what a file is called, and a media item that describes it. */
interface Named {
  localName?: unknown;
  path?: unknown;
  name?: unknown;
}

/** A file of the product itself, or of an asset that is linked to it. */
interface OwnedFile extends Named {
  assetId: string;
}

/** What a file is called on disk comes first: several may be called the same to the user. */
const NAMES = ["localName", "path", "name"] as const;

/**
 * Finds for each media item of a product the file that it describes, by the file's owner and name. Items that describe
 * no file are left out, and of several that describe the same one all but the first.
 */
export function findDescribedFiles<Item extends Named & { assetId?: string }, File extends OwnedFile>(
  productId: string,
  media: readonly Item[],
  files: readonly File[],
): Map<Item, File> {
  const fileByKey = new Map<string, File>();
  for (const field of NAMES) {
    for (const file of files) {
      for (const key of keysOf(file.assetId, file[field])) if (!fileByKey.has(key)) fileByKey.set(key, file);
    }
  }
  const described = new Map<Item, File>();
  const taken = new Set<File>();
  for (const field of NAMES) {
    for (const item of media.filter((candidate) => !described.has(candidate))) {
      const keys = keysOf(item.assetId || productId, item[field]);
      const file = keys.map((key) => fileByKey.get(key)).find((found) => found && !taken.has(found));
      if (!file) continue;
      described.set(item, file);
      taken.add(file);
    }
  }
  return described;
}

/** The whole name, and its last part: items have it with the folder of a package, or without. */
function keysOf(assetId: string, name: unknown): string[] {
  const whole = textOf(name).replaceAll("\\", "/");
  return whole ? [whole, whole.split("/").at(-1)!].map((text) => `${assetId}:${text}`) : [];
}
