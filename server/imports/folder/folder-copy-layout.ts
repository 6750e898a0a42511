import { isAbsolute, join, relative, resolve, sep } from "node:path";
import { isDeviceName } from "../../files/device-name.ts";
import { freeNameWithNumber } from "../../files/free-name.ts";
import { nameOnAnyDisk } from "../../files/name-spelling.ts";
import { shortenName } from "../../files/short-name.ts";

/** In UTF-16 code units. */
export const MAX_SEGMENT_LENGTH = 120;
/** File systems take 255; the rest is room for a number. */
const MAX_NAME_BYTES = 240;

/**
 * The source that holds each managed path; one map for each unit. Managed paths are as on any disk, since "Part.stl" and
 * "part.STL" are one file on many volumes. Where the sources lie they may be two, so those stay as they are. Paths that end
 * with a separator are folders, each with the spelling that it has got.
 */
export type PathReservations = Map<string, string>;

interface ManagedPath {
  /** Below the asset's folder, in the platform's form. */
  relativePath: string;
  /** Where the file lies below the unit's source root. */
  sourceRelativePath: string;
  renamedForCollision: boolean;
}

const outsideProject = () =>
  Object.assign(new Error("Import source is outside the selected project root."), {
    code: "IMPORT_SOURCE_OUTSIDE_PROJECT",
  });

/** The place of a unit's file below the new asset's folder: that of the source, in names that every volume takes. */
export function planManagedRelativePath(
  sourceRoot: string,
  sourcePath: string,
  reservations: PathReservations = new Map(),
): ManagedPath {
  const source = resolve(sourcePath);
  const sourceRelativePath = relative(resolve(sourceRoot), source);
  const parts = sourceRelativePath.split(/[/\\]+/).filter((part) => part !== "");
  const leadsOut = parts.length === 0 || parts.some((part) => part === "." || part === "..");
  if (leadsOut || isAbsolute(sourceRelativePath)) throw outsideProject();

  const folders = parts.slice(0, -1).map((part) => sanitizeManagedSegment(part, "Folder"));
  const folder = folders.reduce((above, name) => spellFolder(join(above, name), reservations), "");
  const desiredName = sanitizeManagedSegment(parts.at(-1));
  const name = freeNameWithNumber(desiredName, (candidate) => {
    const holder = reservations.get(nameOnAnyDisk(join(folder, candidate)));
    return holder !== undefined && holder !== source;
  });
  const relativePath = join(folder, name);
  reservations.set(nameOnAnyDisk(relativePath), source);
  return { relativePath, sourceRelativePath, renamedForCollision: name !== desiredName };
}

/**
 * "Parts" and "parts" become one folder on many volumes. Under two names, one of them would lead to nothing once the library
 * has come from there to a volume that tells them apart.
 */
function spellFolder(path: string, reservations: PathReservations): string {
  const key = nameOnAnyDisk(path) + sep;
  const spelling = reservations.get(key) ?? path;
  reservations.set(key, spelling);
  return spelling;
}

/** A name for a file or a folder that every ordinary volume takes, also one of Windows. */
export function sanitizeManagedSegment(
  value: string | null | undefined,
  fallback = "File",
  maxLength = MAX_SEGMENT_LENGTH,
): string {
  const portable = (value ?? "")
    .normalize("NFC")
    // biome-ignore lint/suspicious/noControlCharactersInRegex: no volume of Windows takes them
    .replace(/[\u0000-\u001f<>:"/\\|?*]/g, "_");
  const name = withoutEndingDots(portable) || fallback;
  const short = shortenName(isDeviceName(name) ? `_${name}` : name, {
    maxLength,
    maxBytes: MAX_NAME_BYTES,
  });
  return withoutEndingDots(short) || fallback;
}

/** Windows drops dots and spaces at the end of a name, and then doesn't find the file. */
function withoutEndingDots(name: string): string {
  return name.replace(/[.\s]+$/, "").trim();
}
