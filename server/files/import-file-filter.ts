const SYSTEM_METADATA_NAMES = new Set(["__macosx", ".ds_store", "thumbs.db", "desktop.ini"]);

/** Whether a path names a file that an operating system keeps for itself: such files never enter the library. */
export function isIgnorableImportPath(path: string): boolean {
  const parts = path.toLowerCase().split(/[/\\]/);
  return parts.some((part) => part.startsWith("._") || SYSTEM_METADATA_NAMES.has(part));
}
