import { statSync } from "node:fs";
import nodePath, { isAbsolute, relative, resolve, sep } from "node:path";
import { realPathOf } from "../server/files/contained-path.ts";

export type TargetKind = "file" | "directory" | "any";

/**
 * Whether a path is plain enough to look at: absolute, without steps back, and no device, volume or data stream. Even a
 * path that would resolve to a good place is refused for its form.
 */
export function desktopPathSyntax(target: unknown, path: Pick<typeof nodePath, "isAbsolute"> = nodePath): boolean {
  if (typeof target !== "string" || !target.trim() || target.includes("\0") || !path.isAbsolute(target)) return false;
  if (target.split(/[\\/]/).some((segment) => segment === "." || segment === "..")) return false;
  const plain = target.replace(/^\\\\\?\\UNC\\/i, "\\\\").replace(/^\\\\\?\\(?=[a-z]:\\)/i, "");
  return !/^\\\\[?.]\\/.test(plain) && !plain.replace(/^[a-z]:/i, "").includes(":");
}

/** The path with every link followed. Fails when it has the wrong form, is missing or is something else. */
export function canonicalDesktopTarget(target: unknown, kind: TargetKind): string {
  if (!desktopPathSyntax(target)) throw new Error("DESKTOP_TARGET_REJECTED");
  const canonical = realPathOf(target as string);
  const found = statSync(canonical);
  const fits = (kind !== "file" && found.isDirectory()) || (kind !== "directory" && found.isFile());
  if (!fits) throw new Error("DESKTOP_TARGET_TYPE");
  return canonical;
}

/** Whether a path is the root or lies below it, by the text alone and whatever the case of its letters. */
export function desktopPathWithin(root: string, target: string): boolean {
  const way = relative(folded(root), folded(target));
  return way !== ".." && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

/** Whether two paths are the same, whatever the case of their letters. */
export function isSameDesktopPath(one: string, other: string): boolean {
  return folded(one) === folded(other);
}

const folded = (path: string) => resolve(path).toLowerCase();
