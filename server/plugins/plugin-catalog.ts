/*
 * Decides how plug-ins show up in the catalogue: it cleans a manifest's presentation, tells what
 * is wrong with it, and sorts and filters entries. Cleaning drops bad values without a word and
 * validating only reports them, yet both lean on the same helpers for categories, addresses, icons
 * and install sources, so a rule changed there moves both. Sorting and filtering take entries as
 * given and answer new arrays.
 */
import { isPlainRecord, recordOrEmpty, textsOf } from "../../common/exact-record.ts";
import { problemUnless } from "../../common/problem-unless.ts";

/** How a plug-in presents itself in the catalogue. */
export interface PluginCatalogMetadata {
  categories: PluginCategory[];
  keywords: string[];
  homepage: string | null;
  repository: string | null;
  license: string | null;
  /** The path of a picture in the plug-in's folder. */
  icon: string | null;
  catalog: { featured: boolean; verified: boolean; installSource: InstallSource };
}

/** What the catalogue has to know of a plug-in to find and sort it. */
interface CatalogEntry {
  id: string;
  name?: unknown;
  description?: unknown;
  author?: unknown;
  categories?: readonly string[];
  keywords?: readonly string[];
  catalog?: { featured?: boolean; verified?: boolean };
}

/**
 * Taken from the list below, so a category added there extends the type, the check in isCategory
 * and the filter together.
 */
type PluginCategory = (typeof PLUGIN_CATEGORIES)[number];
type InstallSource = (typeof INSTALL_SOURCES)[number];

export const PLUGIN_CATEGORIES = Object.freeze([
  "asset-management",
  "maker-workflow",
  "platform-connector",
  "automation",
  "preview",
  "agent",
  "developer-tools",
] as const);
const INSTALL_SOURCES = Object.freeze(["bundled", "community", "local"] as const);

/**
 * The problem texts for keywords spell out 24 and 48 themselves, so they have to change along with
 * this limit and the next.
 */
const MAX_KEYWORDS = 24;
const MAX_KEYWORD_LENGTH = 48;
const MAX_LICENSE_LENGTH = 80;
const MAX_ICON_LENGTH = 160;
const MAX_ADDRESS_LENGTH = 1024;

/** What a manifest says of its plug-in, without whatever can't be shown. */
export function normalizePluginCatalogMetadata(manifest: unknown): PluginCatalogMetadata {
  const { categories, keywords, homepage, repository, license, icon, catalog } = recordOrEmpty(manifest);
  const { featured, verified, installSource } = recordOrEmpty(catalog);
  // Order matters for keywords: they are cut to 48 characters before repeats are removed, so two
  // that differ only after that become one, and empty ones go before the cut to 24, so they take
  // up no place. For the two flags only a real true counts; the text "yes" gives false.
  return {
    categories: distinct(textsOf(categories).map((text) => text.trim())).filter(isCategory),
    keywords: distinct(textsOf(keywords).map((text) => cleanText(text, MAX_KEYWORD_LENGTH)))
      .filter(Boolean)
      .slice(0, MAX_KEYWORDS),
    homepage: normalizeHttpsUrl(homepage),
    repository: normalizeHttpsUrl(repository),
    license: cleanText(license, MAX_LICENSE_LENGTH) || null,
    icon: normalizeIcon(icon),
    catalog: {
      featured: featured === true,
      verified: verified === true,
      installSource: isInstallSource(installSource) ? installSource : "local",
    },
  };
}

/** Everything that is wrong with how a manifest presents its plug-in. What it leaves out is fine. */
export function validatePluginCatalogMetadata(manifest: unknown): string[] {
  const given = recordOrEmpty(manifest);
  // Goes through the known fields, so others in the manifest are ignored. Null counts as given: a
  // homepage of null is reported, a missing one isn't.
  return Object.entries(PROBLEMS).flatMap(([field, problemsOf]) =>
    given[field] === undefined ? [] : problemsOf(given[field]),
  );
}

/** What is featured comes first, then what is verified, each by name. */
export function sortPluginCatalog<Entry extends CatalogEntry>(entries: readonly Entry[]): Entry[] {
  // toSorted leaves the caller's array alone. Each difference is 0 when both sides agree, and only
  // then does || go on to the next rule: if one is featured and other isn't, 0 - 1 gives -1 and
  // puts one first.
  return entries.toSorted(
    (one, other) =>
      Number(Boolean(other.catalog?.featured)) - Number(Boolean(one.catalog?.featured)) ||
      Number(Boolean(other.catalog?.verified)) - Number(Boolean(one.catalog?.verified)) ||
      String(one.name || one.id).localeCompare(String(other.name || other.id)),
  );
}

/** An unknown category counts as none. */
export function filterPluginCatalog<Entry extends CatalogEntry>(
  entries: readonly Entry[],
  { category = "", query = "", featured = false }: { category?: string; query?: string; featured?: boolean } = {},
): Entry[] {
  const wanted = query.trim().toLowerCase();
  return entries.filter(
    (entry) =>
      (!isCategory(category) || entry.categories?.includes(category)) &&
      (!featured || entry.catalog?.featured) &&
      searchTextOf(entry).includes(wanted),
  );
}

/** In the order in which the problems are told. */
const PROBLEMS: Record<keyof PluginCatalogMetadata, (value: unknown) => string[]> = {
  categories: (value) => {
    if (!Array.isArray(value)) return ["categories must be a string array"];
    return value.flatMap((item) => problemUnless(isCategory(cleanText(item)), `unknown category: ${item}`));
  },
  keywords: (value) => {
    if (!Array.isArray(value)) return ["keywords must be a string array"];
    if (value.length > MAX_KEYWORDS) return ["keywords may contain at most 24 items"];
    return value.flatMap((item) => {
      // Cleaned without a limit here, since a keyword already cut to 48 could never be found too
      // long.
      const keyword = cleanText(item);
      if (!keyword) return ["keywords must contain non-empty strings"];
      return problemUnless(keyword.length <= MAX_KEYWORD_LENGTH, "keywords must be 48 characters or fewer");
    });
  },
  homepage: (value) => problemUnless(normalizeHttpsUrl(value) !== null, "homepage must be a valid HTTPS URL"),
  repository: (value) => problemUnless(normalizeHttpsUrl(value) !== null, "repository must be a valid HTTPS URL"),
  license: (value) => problemUnless(cleanText(value) !== "", "license must be a non-empty string"),
  icon: (value) => problemUnless(normalizeIcon(value) !== null, "icon must be a safe relative asset path"),
  catalog: (value) => {
    if (!isPlainRecord(value)) return ["catalog must be an object"];
    return [
      ...problemUnless(isBooleanOrAbsent(value.featured), "catalog.featured must be boolean"),
      ...problemUnless(isBooleanOrAbsent(value.verified), "catalog.verified must be boolean"),
      ...problemUnless(
        value.installSource === undefined || isInstallSource(value.installSource),
        `catalog.installSource must be one of: ${INSTALL_SOURCES.join(", ")}`,
      ),
    ];
  },
};

function searchTextOf({ id, name, description, author, categories = [], keywords = [] }: CatalogEntry): string {
  // join writes undefined and null as nothing, so a missing author adds no word to search. The
  // parts form one text, so a query can run across two neighbours, such as "b beta" for id b and
  // name beta.
  return [id, name, description, author, ...categories, ...keywords].join(" ").toLowerCase();
}

function normalizeHttpsUrl(value: unknown): string | null {
  const text = cleanText(value, MAX_ADDRESS_LENGTH);
  if (!URL.canParse(text)) return null;
  const url = new URL(text);
  return url.protocol === "https:" ? url.href : null;
}

/** Only a picture that comes with the plug-in. */
function normalizeIcon(value: unknown): string | null {
  const path = cleanText(value, MAX_ICON_LENGTH);
  // Turns down a leading slash, a scheme or drive letter, a backslash, and two dots in a row
  // anywhere, even inside a file name. A colon after the first slash isn't taken for a scheme.
  const leadsElsewhere = /^\/|^[a-z][a-z0-9+.-]*:|\\|\.\./i.test(path);
  return path && !leadsElsewhere ? path : null;
}

function cleanText(value: unknown, maxLength = Number.POSITIVE_INFINITY): string {
  // Trims before cutting, so spaces around the text don't use up the limit.
  return typeof value === "string" ? value.trim().slice(0, maxLength) : "";
}

function distinct(texts: readonly string[]): string[] {
  return [...new Set(texts)];
}

function isCategory(value: unknown): value is PluginCategory {
  return PLUGIN_CATEGORIES.some((category) => category === value);
}

function isInstallSource(value: unknown): value is InstallSource {
  return INSTALL_SOURCES.some((source) => source === value);
}

function isBooleanOrAbsent(value: unknown): boolean {
  return value === undefined || typeof value === "boolean";
}
