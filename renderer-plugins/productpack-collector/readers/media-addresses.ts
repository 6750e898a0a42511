import { absolutizeUrl, LEADS_NOWHERE, parseAddress } from "../text/addresses.ts";
import { uniqueBy } from "../text/decoded-data.ts";
import type { MediaItem } from "./reader-result.ts";

/** Gives each item its whole address in `url`, that of the largest picture, and keeps the first of each. */
export function normalizeMediaUrls(media: readonly MediaItem[], base = ""): MediaItem[] {
  const cleaned = media.map((item) => {
    const found = item.url || item.src || item.path;
    return { ...item, url: cleanImageUrl(absolutizeUrl(found, base)), originalUrl: item.originalUrl || found };
  });
  return uniqueBy(cleaned, (item) => item.url);
}

/** What asks a shop for a smaller or lighter copy of a picture. */
const COPY_PARAMETER = /^(?:width|height|w|h|resize|size|thumbnail|thumb|quality|q|format)$/i;

export function cleanImageUrl(address: string): string {
  const written = address.trim();
  if (LEADS_NOWHERE.test(written)) return "";
  const url = parseAddress(written);
  if (!url) return written;
  if (url.pathname.includes("//")) url.pathname = url.pathname.replace(/\/{2,}/g, "/");
  const parameters = [...url.searchParams];
  const kept = parameters.filter(([name]) => !COPY_PARAMETER.test(name));
  // Written anew, the query can look different: some hosts sign it to the letter.
  if (kept.length < parameters.length) url.search = `${new URLSearchParams(kept)}`;
  return url.href;
}
