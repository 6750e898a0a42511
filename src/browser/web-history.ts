import { readStoredJson, writeStoredJson } from "../shell/page-storage.ts";

interface VisitedPage {
  url: string;
  title: string;
  favicon: string;
  visitedAt: number;
}

const HISTORY_KEY = "qv-web-history";
const MAX_PAGES = 50;

/** The newest first. */
export function readWebHistory(): VisitedPage[] {
  const stored = readStoredJson(HISTORY_KEY);
  return Array.isArray(stored) ? stored.filter((page) => typeof page?.url === "string") : [];
}

/** Each page stands there once, at its last visit. */
export function recordWebHistory(url: string, title: string): void {
  if (!url || url === "about:blank") return;
  const others = readWebHistory().filter((page) => page.url !== url);
  const visited: VisitedPage = { url, title, favicon: "", visitedAt: Date.now() };
  writeStoredJson(HISTORY_KEY, [visited, ...others].slice(0, MAX_PAGES));
}
