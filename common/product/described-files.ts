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

/** Items have a name with the folder of a package, or without; what agrees as a whole comes before that. */
const READINGS = NAMES.flatMap((field) => [
  (named: Named) => wholeName(named[field]),
  (named: Named) => wholeName(named[field]).split("/").at(-1)!,
]);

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
  for (const read of READINGS) {
    for (const file of files) {
      const key = keyOf(file.assetId, read(file));
      if (!fileByKey.has(key)) fileByKey.set(key, file);
    }
  }
  const described = new Map<Item, File>();
  const taken = new Set<File>();
  for (const read of READINGS) {
    for (const item of media.filter((candidate) => !described.has(candidate))) {
      const name = read(item);
      const file = name ? fileByKey.get(keyOf(item.assetId || productId, name)) : undefined;
      if (!file || taken.has(file)) continue;
      described.set(item, file);
      taken.add(file);
    }
  }
  return described;
}

function keyOf(assetId: string, name: string): string {
  return `${assetId}:${name}`;
}

function wholeName(name: unknown): string {
  return textOf(name).replaceAll("\\", "/");
}
