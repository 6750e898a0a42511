import { stat } from "node:fs/promises";
import { basename, dirname, relative } from "node:path";
import { extToType } from "../../../common/asset-types.ts";
import { mainEntry } from "../../../common/main-file.ts";
import { isWithin } from "../../files/contained-path.ts";
import { failureReason } from "../private-text.ts";
import { archiveEntries, listArchiveMembers } from "./archive-members.ts";
import { extensionOf } from "./folder-inventory.ts";
import type { FolderUnit } from "./folder-units.ts";
import { isTooLargeToPreview, type PassCheckPoint, type UnitFileEntry, type UnitFiles } from "./unit-files.ts";

/** Notes where the files of a unit lie. Nothing is copied, and nothing is ever written there. */
export async function indexUnitFiles(
  { filePaths, sourceKind }: FolderUnit,
  passCheckPoint: PassCheckPoint,
): Promise<UnitFiles> {
  const folder = commonFolder(filePaths);
  const files: UnitFileEntry[] = [];
  for (const path of filePaths) {
    await passCheckPoint();
    files.push(await describeInPlace(folder, path));
  }
  const main = mainEntry(files)!;
  const mainPath = filePaths[files.indexOf(main)]!;
  const members = extensionOf(mainPath) === "zip" ? await listArchiveMembers(mainPath, main.size) : null;
  const entries = sourceKind === "archive" ? archiveEntries(main, members) : files;
  return {
    folder,
    entries,
    firstPath: filePaths[0]!,
    mainPath,
    isTooLargeToPreview: isTooLargeToPreview(main, members),
    cover: null,
    tags: [],
    notes: "",
  };
}

/** The deepest folder that holds all files: an asset finds none outside of its own. */
function commonFolder([first, ...others]: readonly string[]): string {
  let folder = dirname(first!);
  for (const path of others) {
    while (!isWithin(folder, path)) folder = dirname(folder);
  }
  return folder;
}

async function describeInPlace(folder: string, path: string): Promise<UnitFileEntry> {
  const name = basename(path);
  try {
    const { size } = await stat(path);
    return {
      name,
      localName: null,
      relativePath: relative(folder, path),
      size,
      type: extToType(name),
      downloaded: false,
    };
  } catch (error) {
    return { name, localName: name, size: 0, downloaded: false, error: failureReason(error as Error) };
  }
}
