import { join } from "node:path";
import { isPathTaken } from "../../files/import-atomic-writer.ts";

const MAX_NAME_LENGTH = 160;
const EXTENSION = /\.[A-Za-z0-9]{1,12}$/;
const WINDOWS_DEVICE = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.|$)/i;

/** A name from outside in plain characters. It may be "." or "..", which name no file. */
export function safeRemoteFilename(rawName: string, fallback = "file.bin"): string {
  const safe = (rawName || fallback)
    .split(/[/\\]/)
    .at(-1)!
    .replace(/[^A-Za-z0-9._-]/g, "_");
  return shorten(safe) || fallback;
}

/**
 * A name for a file from outside that no other file of the folder has, whatever its letter case; it counts as taken from
 * then on. The taken names are in lower case.
 */
export function availableRemoteFilename(
  folder: string,
  wanted: string,
  takenNames: Set<string>,
  fallback: string,
): string {
  const safe = safeRemoteFilename(wanted, fallback).replace(/\.+$/, "") || fallback;
  const name = WINDOWS_DEVICE.test(safe) ? shorten(`_${safe}`) : safe;
  let candidate = name;
  for (let number = 2; takenNames.has(candidate.toLowerCase()) || isPathTaken(join(folder, candidate)); number++) {
    candidate = shorten(name, `-${number}`);
  }
  takenNames.add(candidate.toLowerCase());
  return candidate;
}

export function isRemoteImageFilename(name: string): boolean {
  return /^[^?]*\.(avif|bmp|gif|jpe?g|png|svg|webp)(\?|$)/i.test(name);
}

/** Cuts the stem of a name that is too long with what is put behind it. */
function shorten(name: string, behindStem = ""): string {
  const extension = EXTENSION.exec(name)?.[0] ?? "";
  const stem = name.slice(0, name.length - extension.length);
  return stem.slice(0, MAX_NAME_LENGTH - extension.length - behindStem.length) + behindStem + extension;
}
