import { existsSync, readdirSync } from "node:fs";
import { join, parse, sep } from "node:path";
import { isWithin } from "./contained-path.ts";

/**
 * One name can be written in several ways. A Mac's disk lists "ü" as two characters, and so it arrives on other disks, which
 * tell the two spellings apart. And most disks take upper and lower case for one.
 */

/** The spellings under which a file of this name may lie on a disk, the name as it stands first. */
export function spellingsOf(name: string): string[] {
  const isPlain = !/[^ -~]/.test(name);
  return isPlain ? [name] : [...new Set([name, name.normalize("NFC"), name.normalize("NFD")])];
}

/** The spelling under which a name lies in a folder; as it stands when there is no such file. */
export function spellingIn(folder: string, name: string): string {
  return firstThere(folder, spellingsOf(name));
}

/** The first of the names under which something lies in a folder; the first of all when nothing does. */
export function firstThere(folder: string, names: readonly string[]): string {
  const isUnclear = names.length > 1; // else the disk needn't be asked, and libraries are large
  return (isUnclear && names.find((name) => existsSync(join(folder, name)))) || names[0]!;
}

/**
 * The same for all names, or paths, that are one on some disk. In upper case, as disks compare them: "Σ" has two lower ones, and
 * of "ΚΎΒΟΣ.stl" we would get another than "Κύβος.stl" has.
 */
export function nameOnAnyDisk(name: string): string {
  return name.toUpperCase().normalize("NFC");
}

/** Whether a path is a folder or lies in it on its present disk, where the two may be written in different ways. */
export function leadsInto(folder: string, path: string): boolean {
  if (isWithin(folder, path)) return true;
  const names = path.split(sep);
  const rootLength = parse(folder).root.split(sep).length - 1; // a drive, or a server with a share
  return folder.split(sep).every((name, index, way) => {
    const other = names[index] ?? "";
    if (name === other) return true;
    if (nameOnAnyDisk(name) !== nameOnAnyDisk(other)) return false;
    return index < rootLength || areOne(way.slice(0, index).join(sep) + sep, name, other);
  });
}

/** When something lies under both names, only the folder's list tells whether that is one file or two. */
function areOne(folder: string, name: string, other: string): boolean {
  const isBoth = [name, other].every((one) => existsSync(join(folder, one)));
  if (!isBoth) return name.normalize("NFC") === other.normalize("NFC");
  const names = readdirSync(folder);
  return !names.includes(name) || !names.includes(other);
}
