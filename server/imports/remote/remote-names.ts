import { extname, join } from "node:path";
import { isDeviceName } from "../../files/device-name.ts";
import { isPathTaken } from "../../files/import-atomic-writer.ts";

const MAX_NAME_LENGTH = 160;
const EXTENSION = /\.[A-Za-z0-9]{1,12}$/;
const PICTURE_EXTENSIONS = [".avif", ".gif", ".jpg", ".jpeg", ".png", ".webp"];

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
  const name = isDeviceName(safe) ? shorten(`_${safe}`) : safe;
  let candidate = name;
  for (let number = 2; takenNames.has(candidate.toLowerCase()) || isPathTaken(join(folder, candidate)); number++) {
    candidate = shorten(name, `-${number}`);
  }
  takenNames.add(candidate.toLowerCase());
  return candidate;
}

/** What a picture from an address is stored as. */
export function pictureExtension(url: string): string {
  const extension = extname(new URL(url).pathname).toLowerCase();
  return PICTURE_EXTENSIONS.includes(extension) ? extension : ".jpg";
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
