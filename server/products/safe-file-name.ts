import { sanitizeManagedSegment } from "../imports/folder/folder-copy-layout.ts";

const MAX_LENGTH = 180;

/** The last part of a path as a name that every volume takes. */
export function sanitizeFilename(rawName: string, fallback = "file", maxLength = MAX_LENGTH): string {
  const name = rawName.split(/[/\\]/).at(-1)!;
  return sanitizeManagedSegment(name, fallback, maxLength).replace(/\s+/g, " ");
}
