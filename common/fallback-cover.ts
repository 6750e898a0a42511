import { entryNameOf } from "./archive-address.ts";
import { isPlainRecord } from "./exact-record.ts";

/** The address of a picture for an asset that has no cover: the first image among its files, else in its archives. */
export function fallbackCoverUrl(folder: string | null | undefined, files: unknown): string | null {
  if (!Array.isArray(files)) return null;
  const entries = files.filter(isPlainRecord);
  return firstFound(entries, (entry) => localImageUrl(folder, entry)) ?? firstFound(entries, archivedImageUrl);
}

type FileEntry = Record<string, unknown>;

function localImageUrl(folder: string | null | undefined, { localName, downloaded }: FileEntry): string | null {
  if (!folder && downloaded !== true && downloaded !== 1) return null;
  if (!isImageName(localName)) return null;
  const parts = localName.split(/[/\\]/);
  const isUnusable = (part: string) => part === "" || part === "." || part === ".." || part.includes(":");
  // macOS leaves "._" files beside real pictures; they bear their names but hold no image.
  if (parts.some(isUnusable) || parts.at(-1)?.startsWith("._")) return null;
  return `/downloads/${[...(folder ? [folder] : []), ...parts].map(encodePart).join("/")}`;
}

function archivedImageUrl({ archivePath, name }: FileEntry): string | null {
  if (typeof archivePath !== "string" || archivePath === "") return null;
  const entryName = entryNameOf(archivePath) || name;
  return isImageName(entryName) ? `/api/zip-entry?path=${encodePart(archivePath)}` : null;
}

function isImageName(name: unknown): name is string {
  return typeof name === "string" && /\.(jpe?g|png|webp)$/i.test(name);
}

/** Half a surrogate pair, which some file systems allow in a name, would make the encoder throw. */
function encodePart(part: string): string {
  return encodeURIComponent(part.replace(/\p{Surrogate}/gu, "\ufffd"));
}

function firstFound(entries: FileEntry[], find: (entry: FileEntry) => string | null): string | null {
  for (const entry of entries) {
    const found = find(entry);
    if (found) return found;
  }
  return null;
}
