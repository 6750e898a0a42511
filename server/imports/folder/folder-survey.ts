import { basename, dirname, join } from "node:path";
import { Failure } from "../../../common/failure.ts";
import type { ManagedFolders } from "../../core/managed-folders.ts";
import { isIgnorableImportPath } from "../../files/import-file-filter.ts";
import type { ImportCatalog } from "../import-dedup-policy.ts";
import { createOwnFolderTest } from "../own-folders.ts";
import type { FolderImportRequest } from "./folder-import-request.ts";
import { extensionOf, type FolderInventory, type FolderScanWarning, scanFolderInventory } from "./folder-inventory.ts";
import { describeImportUnits, type FolderUnit, isRecognizedExt, iterateImportUnits } from "./folder-units.ts";
import { applyIncrementalFilter, type IncrementallyIgnoredUnit } from "./incremental-filter.ts";
import { parseFilenameMetadata } from "./unit-name.ts";

/** Something in the folder that isn't imported. */
export interface IgnoredUnit {
  name: string;
  path: string;
  ext: string;
  size: number;
  fileCount: number;
  reason: "incremental_existing_folder" | "unsupported_extension" | FolderScanWarning["reason"];
  /** The asset that holds a project already. */
  existingId: string | null;
  existingName: string | null;
}

/** What a folder import works on, in the order of its plan. */
export interface FolderSurvey {
  units: FolderUnit[];
  ignored: IgnoredUnit[];
}

const scanFailed = ({ message, code = "FOLDER_SCAN_FAILED" }: NodeJS.ErrnoException) =>
  new Failure(422, message, { code, detail: null });

/** Walks the folder, without what the library itself keeps there; whatever makes that fail is told to the caller. */
export async function scanImportFolder(
  dirs: ManagedFolders,
  { folderPath, groupingStrategy }: Pick<FolderImportRequest, "folderPath" | "groupingStrategy">,
): Promise<FolderInventory> {
  const dataFolder = dirname(dirs.metadata);
  try {
    return await scanFolderInventory(folderPath, {
      groupingStrategy,
      isRecognized: isRecognizedExt,
      isIgnored: isIgnorableImportPath,
      isOwnFolder: createOwnFolderTest(folderPath, [dataFolder, ...Object.values(dirs)]),
    });
  } catch (error) {
    throw error instanceof Failure ? error : scanFailed(error as Error);
  }
}

/** Forms the units of a folder. In an incremental import, this takes the projects out of the inventory that are known. */
export async function surveyFolder(
  dirs: { downloads: string },
  { folderPath, isIncremental }: Pick<FolderImportRequest, "folderPath" | "isIncremental">,
  inventory: FolderInventory,
  readCatalog: () => Promise<ImportCatalog>,
): Promise<FolderSurvey> {
  const { groups } = inventory;
  const known = isIncremental
    ? await applyIncrementalFilter({ dirs, catalog: await readCatalog() }, groups, folderPath)
    : [];
  return {
    units: describeImportUnits([...iterateImportUnits(groups, folderPath)]),
    ignored: [
      ...known.map(toKnownProject),
      ...inventory.unrecognizedFiles.map(({ relativePath, fullPath, ext, size }) => ({
        ...NO_ASSET,
        name: relativePath,
        path: fullPath,
        ext,
        size,
        fileCount: 1,
        reason: "unsupported_extension" as const,
      })),
      ...inventory.warnings.filter(isLeftOut).map((warning) => toLeftOut(folderPath, warning)),
    ],
  };
}

const NO_ASSET = { existingId: null, existingName: null };

function toKnownProject({ projectName, filePaths, existingId, existingName }: IncrementallyIgnoredUnit): IgnoredUnit {
  return {
    name: parseFilenameMetadata(projectName).cleanName,
    path: filePaths[0]!,
    ext: extensionOf(filePaths[0]!),
    size: 0,
    fileCount: filePaths.length,
    reason: "incremental_existing_folder",
    existingId,
    existingName,
  };
}

/**
 * A folder that couldn't be read may hold a thousand models: the user has to hear that they stayed out. A file of
 * unknown size is listed anyway, and a chosen path that is no folder counts as an empty one.
 */
function isLeftOut({ reason, code }: FolderScanWarning): boolean {
  return reason !== "file_unreadable" && code !== "ENOTDIR";
}

function toLeftOut(folderPath: string, { relativePath, reason }: FolderScanWarning): IgnoredUnit {
  const name = relativePath === "." ? basename(folderPath) : relativePath;
  return { ...NO_ASSET, name, path: join(folderPath, relativePath), ext: "", size: 0, fileCount: 0, reason };
}
