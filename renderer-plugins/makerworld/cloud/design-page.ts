import { REGIONS, WEB_SITE } from "../addresses.ts";
import type { Region } from "../makerworld.ts";

/** The page of a design that people see. Its address also tells which design an asset is: `projectSource` reads it. */
export function designPage(region: Region, id: string, { slug = "", language = "en" } = {}): string {
  return `${WEB_SITE[region]}/${language}/models/${id}${slug && `-${slug}`}`;
}

/** Whose design a page shows; null when an address is no design's page. */
export function projectSource(url: string | null | undefined): { region: Region; id: string } | null {
  if (!url || !URL.canParse(url)) return null;
  const { protocol, hostname, pathname } = new URL(url);
  const host = hostname.replace(/^www\./, "");
  const region = REGIONS.find((name) => new URL(WEB_SITE[name]).hostname === host);
  const id = /\/models\/(\d+)(?=[-/]|$)/i.exec(pathname)?.[1];
  return protocol === "https:" && region && id ? { region, id } : null;
}
