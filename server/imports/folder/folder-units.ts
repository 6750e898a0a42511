import { basename, join, parse } from "node:path";
import { EXT_MAP } from "../../../common/asset-types.ts";
import type { ImportItemSourceKind } from "../../../common/import-contracts.ts";
import { isIgnorableImportPath } from "../../files/import-file-filter.ts";
import { folderImportItemKey } from "./folder-import-adapter.ts";
import { extensionOf, type FolderGroups, ROOT_PROJECT_GROUP } from "./folder-inventory.ts";
import { nameUnits, type UnitName } from "./unit-name.ts";

/** Files that become one asset together. */
interface ImportUnit {
  /** Null for a file that stands for itself. */
  projectName: string | null;
  /** At least one; the first is the unit's primary file. */
  filePaths: string[];
  /** The files keep their places below this folder when they are copied. */
  sourceRoot: string;
}

/** A unit as the preview shows it and the run imports it. */
export interface FolderUnit extends ImportUnit {
  /** The key of the unit's item in the plan. */
  itemId: string;
  name: string;
  platformId: UnitName["platformId"];
  fileCount: number;
  /** "archive" exactly when the unit is a single ZIP. */
  sourceKind: Extract<ImportItemSourceKind, "archive" | "local">;
}

/** Whether a folder import takes a file into the library. */
export function isRecognizedExt(fileName: string): boolean {
  return !isIgnorableImportPath(fileName) && Object.hasOwn(EXT_MAP, extensionOf(fileName));
}

/** The units in the order in which they are imported. */
export function* iterateImportUnits(groups: FolderGroups, folderPath: string): Generator<ImportUnit> {
  for (const [key, filePaths] of groups) {
    if (key === null) {
      for (const path of filePaths) yield { projectName: null, filePaths: [path], sourceRoot: folderPath };
    } else {
      const sourceRoot = key === ROOT_PROJECT_GROUP ? folderPath : join(folderPath, key);
      yield { projectName: projectNameOf(key, folderPath), filePaths, sourceRoot };
    }
  }
}

/** As many as `iterateImportUnits` yields. */
export function countImportUnits(groups: FolderGroups): number {
  const rootFiles = groups.get(null);
  return rootFiles ? groups.size - 1 + rootFiles.length : groups.size;
}

export function projectNameOf(groupKey: string, folderPath: string): string {
  return groupKey === ROOT_PROJECT_GROUP ? basename(folderPath) || "Imported project" : groupKey;
}

/** The units of one import, in the order of its plan. */
export function describeImportUnits(units: readonly ImportUnit[]): FolderUnit[] {
  const names = nameUnits(units.map(({ projectName, filePaths }) => projectName ?? parse(filePaths[0]!).name));
  return units.map((unit, index) => {
    const { cleanName: name, platformId } = names[index]!;
    return { ...unit, itemId: folderImportItemKey("unit", index), name, platformId, ...describeFiles(unit.filePaths) };
  });
}

/** What a unit says of its files. */
export function describeFiles(filePaths: string[]): Pick<FolderUnit, "filePaths" | "fileCount" | "sourceKind"> {
  const isSingleZip = filePaths.length === 1 && extensionOf(filePaths[0]!) === "zip";
  return { filePaths, fileCount: filePaths.length, sourceKind: isSingleZip ? "archive" : "local" };
}
