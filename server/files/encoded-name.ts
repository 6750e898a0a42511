import { existsSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { percentDecoded } from "../../common/percent-decoding.ts";
import { isReallyWithin } from "./contained-path.ts";

/**
 * Some browsers save "My Part.stl" as "My%20Part.stl", and the page asks for every file by its decoded name. This finds
 * such a file below a folder when there is none of exactly that name, or one that a Mac has spelled in its own way; null when
 * there is no such file either.
 */
export async function findEncodedFile(folder: string, decodedName: string): Promise<string | null> {
  let path = folder;
  for (const part of decodedName.split(/[\\/]/).filter(Boolean)) {
    const name = existsSync(join(path, part)) ? part : await findEncodedName(path, part);
    if (name === undefined) return null;
    path = join(path, name);
  }
  return isReallyWithin(folder, path) ? path : null;
}

/** The item that the page means by a decoded path; one whose path is exactly that goes first. */
export function findByShownPath<Item>(
  items: readonly Item[],
  pathOf: (item: Item) => string | null,
  shownPath: unknown,
): Item | undefined {
  return (
    items.find((item) => pathOf(item) === shownPath) ??
    items.find((item) => percentDecoded(pathOf(item) ?? "") === shownPath)
  );
}

async function findEncodedName(folder: string, decodedName: string): Promise<string | undefined> {
  const names = await readdir(folder).catch(() => []);
  const wanted = decodedName.normalize("NFC");
  const isWanted = (name: string | null) => name?.normalize("NFC") === wanted;
  return names.find(isWanted) ?? names.find((name) => isWanted(percentDecoded(name)));
}
