import { extname } from "node:path";
import { extToType } from "../../../common/asset-types.ts";
import type { FolderGroups } from "./folder-inventory.ts";

/** What speaks against taking each top-level folder for a project of its own. */
export interface GroupingAmbiguity {
  rootHasModelFile: boolean;
  /** Folders that look like parts of a project. */
  genericSubfolders: string[];
}

const GENERIC_SUBFOLDER_NAMES: ReadonlySet<string> = new Set([
  ...["files", "file"],
  ...["images", "image", "img", "imgs", "photos", "photo", "pics", "picture", "pictures"],
  ...["textures", "texture", "renders", "render"],
  ...["docs", "doc", "documents"],
  ...["models", "model", "stl", "stls", "3mf", "gcode", "gcodes"],
  ...["thumbnails", "thumbnail"],
]);

/** Null when the folder's projects can be told apart. */
export function detectGroupingAmbiguity(groups: FolderGroups): GroupingAmbiguity | null {
  const rootFiles = groups.get(null) ?? [];
  const rootHasModelFile = rootFiles.some((path) => extToType(extname(path)) === "3d_model");
  const genericSubfolders = [...groups.keys()].filter(
    (key): key is string => key !== null && GENERIC_SUBFOLDER_NAMES.has(key.toLowerCase()),
  );
  return rootHasModelFile || genericSubfolders.length > 0 ? { rootHasModelFile, genericSubfolders } : null;
}
