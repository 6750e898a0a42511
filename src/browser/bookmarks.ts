/*
 * Keeps the browser's bookmarks in the page's storage. Every change reads the whole list, builds a
 * new one and goes through saveBookmarks, which stores it and then tells the listeners. Nothing is
 * cached here, so each load reflects what is stored.
 */
import { readStored, readStoredJson, removeStored, writeStoredJson } from "../shell/page-storage.ts";

interface Bookmark {
  id: string;
  name: string;
  url: string;
  /** An emoji. */
  icon: string;
}

const BOOKMARKS_KEY = "qv-bookmarks";
const OLDER_KEY = "qv-quick-sites";
const ANY_SITE = "🌐";

export const defaultBookmarks: readonly Bookmark[] = [
  { id: "makerworld", name: "MakerWorld", icon: "🐼", url: "https://makerworld.com/" },
  { id: "cults3d", name: "Cults3D", icon: "💀", url: "https://cults3d.com/" },
  { id: "thingiverse", name: "Thingiverse", icon: "📐", url: "https://www.thingiverse.com/" },
  { id: "printables", name: "Printables", icon: "🖨\ufe0f", url: "https://www.printables.com/" },
];

const listeners: (() => void)[] = [];

/** Calls back after every change. */
export function onBookmarksChanged(listener: () => void): void {
  listeners.push(listener);
}

/** The defaults are stored only once something changes them. */
export function loadBookmarks(): Bookmark[] {
  const stored = readStoredJson(BOOKMARKS_KEY);
  // Entries that aren't bookmarks are dropped one by one, while a value that isn't a list gives
  // the defaults. An empty stored list stays empty. The copy protects the shared defaults from
  // changes by callers.
  return Array.isArray(stored) ? stored.filter(isBookmark) : [...defaultBookmarks];
}

function saveBookmarks(bookmarks: readonly Bookmark[]): void {
  writeStoredJson(BOOKMARKS_KEY, bookmarks);
  // Told after storing, and without arguments, so a listener that loads the bookmarks gets the new
  // ones.
  for (const listener of listeners) listener();
}

export function addBookmark(name: string, url: string, icon = ""): void {
  const address = url.trim();
  const bookmark = {
    id: `bm_${Date.now().toString(36)}`,
    name: name.trim(),
    url: /^https?:\/\//i.test(address) ? address : `https://${address}`,
    icon: icon || ANY_SITE,
  };
  saveBookmarks([...loadBookmarks(), bookmark]);
}

export function removeBookmark(id: string): void {
  saveBookmarks(loadBookmarks().filter((bookmark) => bookmark.id !== id));
}

export function resetBookmarks(): void {
  saveBookmarks(defaultBookmarks);
}

/** Takes over the sites that an older version kept under another name. */
export function migrateQuickSites(): void {
  if (readStored(OLDER_KEY) === null) return;
  const sites = readStoredJson(OLDER_KEY);
  // Removed before its content is checked, so an unusable value isn't looked at again on the next
  // start.
  removeStored(OLDER_KEY);
  if (!Array.isArray(sites)) return;
  const bookmarks = loadBookmarks();
  // Addresses are compared as exact text, so one with a slash at its end differs from one without.
  // The bookmarks already there come first and win.
  const known = new Set(bookmarks.map(({ url }) => url));
  saveBookmarks([...bookmarks, ...sites.filter(isBookmark).filter(({ url }) => !known.has(url))]);
}

/** What is stored can be anything. */
function isBookmark(value: unknown): value is Bookmark {
  // The empty object stands in for null, which can't be destructured. The icon isn't checked, so
  // those who show a bookmark must cope without one.
  const { id, name, url } = (value ?? {}) as Partial<Bookmark>;
  return [id, name, url].every((text) => typeof text === "string");
}
