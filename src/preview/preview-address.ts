import { archiveAddress, readArchiveAddress } from "../../common/archive-address.ts";
import { normalizeExtension } from "../shell/assets/format-registry.ts";

const ARCHIVE_ENTRY = "/api/zip-entry?path=";

/** The archive address in a preview URL as it stands there, still encoded; nothing for a file of the library. */
export function archiveMatchOf(url: string): string | undefined {
  return url.startsWith(ARCHIVE_ENTRY) ? url.slice(ARCHIVE_ENTRY.length).split("&", 1)[0] : undefined;
}

/** What the server's preview routes take as `path`: below the downloads folder, or inside an archive. */
export function previewFilePath(url: string, archiveMatch = archiveMatchOf(url)): string {
  return decodeURIComponent(archiveMatch ?? url.replace(/^.*?\/downloads\//, "").replace(/\?.*/, ""));
}

export function previewUrlExtension(url: string): string {
  const path = previewFilePath(url);
  return normalizeExtension(readArchiveAddress(path)?.entryName ?? path);
}

/** The address of a preview route for the file of a preview URL. */
export function previewRoute(route: string, url: string, archiveMatch?: string): string {
  return `${route}?path=${encodeURIComponent(previewFilePath(url, archiveMatch))}`;
}

/** Files that were added to an asset bear its id in front, and so do those that they refer to. */
const ID_IN_FRONT = /^[\da-f-]{36}_/;

const NOTHING = "data:,";

/**
 * The address of a file to which that of a preview URL refers: it lies beside it, or in the same archive. One from a
 * stranger may refer to other sites, which would hear of it, or to what the server does on request: there it finds nothing.
 */
export function companionUrl(url: string, reference: string): string {
  if (/^(data|blob):/i.test(reference)) return reference;
  if (/^[a-z]+:/i.test(reference)) return NOTHING;
  const member = archiveMatchOf(url) === undefined ? null : readArchiveAddress(previewFilePath(url));
  if (!member) {
    // A file in a folder of its asset has that in its name, which was encoded as one.
    const path = url.replace(/\?.*/, "").replace(/%2F|%5C/gi, "/");
    const home = path.slice(0, path.lastIndexOf("/") + 1);
    const [id = ""] = ID_IN_FRONT.exec(path.slice(home.length)) ?? [];
    const companion = home + id + reference;
    return isAmongDownloads(companion) ? companion : NOTHING;
  }
  const { archivePath, entryName } = member;
  const folder = encodeURI(entryName.slice(0, entryName.lastIndexOf("/") + 1));
  const entry = decodeURIComponent(new URL(folder + reference, "file:///").pathname.slice(1));
  return ARCHIVE_ENTRY + encodeURIComponent(archiveAddress({ archivePath, entryName: entry }));
}

/** Browsers go up at each "..", however that is written. */
function isAmongDownloads(url: string): boolean {
  return new URL(url, "http://localhost").pathname.startsWith("/downloads/");
}
