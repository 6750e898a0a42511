import type { ManagedFolders } from "../../core/managed-folders.ts";
import { ROOT_PROJECT_GROUP } from "./folder-inventory.ts";
import { scanImportFolder } from "./folder-survey.ts";
import { describeFiles, type FolderUnit } from "./folder-units.ts";

/**
 * Adds to a project what has come into its folder since that was looked through: somebody may still be copying or unpacking
 * it. Answers the first of these files.
 */
export async function addLateFiles(dirs: ManagedFolders, unit: FolderUnit): Promise<string | undefined> {
  if (unit.projectName === null) return undefined;
  const project = { folderPath: unit.sourceRoot, groupingStrategy: "single_project" } as const;
  const { groups } = await scanImportFolder(dirs, project);
  const filePaths = groups.get(ROOT_PROJECT_GROUP) ?? [];
  const known = new Set(unit.filePaths);
  const late = filePaths.filter((path) => !known.has(path));
  // Of one that is gone or can't be read any more, the user hears when it is copied.
  if (filePaths.length < known.size + late.length) return undefined;
  if (late.length > 0) Object.assign(unit, describeFiles(filePaths));
  return late[0];
}
