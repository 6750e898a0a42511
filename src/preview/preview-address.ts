import { normalizeExtension } from "../shell/format-registry.ts";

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
  return normalizeExtension(previewFilePath(url).split("::").at(-1));
}

/** The address of a preview route for the file of a preview URL. */
export function previewRoute(route: string, url: string, archiveMatch?: string): string {
  return `${route}?path=${encodeURIComponent(previewFilePath(url, archiveMatch))}`;
}
