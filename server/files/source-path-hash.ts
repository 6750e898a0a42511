import { createHash } from "node:crypto";
import { basename, dirname, extname, join } from "node:path";

/** Tells where an archive came from: "Benchy.zip", "Benchy (1).zip" and "Benchy 2.zip" of one folder are one source. */
export function sourcePathHash(path: string): string {
  return createHash("sha256").update(normalizeSourcePath(path)).digest("hex");
}

/** Takes off the number that browsers add to a second download. */
export function normalizeSourcePath(path: string): string {
  const extension = extname(path);
  const name = basename(path, extension)
    .replace(/\s*\(\d+\)\s*$/, "")
    .replace(/\s+\d+$/, "")
    .trimEnd();
  return join(dirname(path), name + extension).toLowerCase();
}
