import { type AppContext, standBy } from "../../shell/app-context.ts";
import { matchesShortcut } from "../../shell/commands/shortcut-registry.ts";
import { byId, setHidden } from "../../shell/element.ts";
import { topLayer } from "../../shell/overlays/layers.ts";
import { isNaturalLanguageQuery } from "./natural-language.ts";
import {
  bindOwnSearch,
  endOwnSearch,
  isOwnSearchUnderWay,
  runNaturalLanguageSearch,
  runSemanticSupplement,
} from "./own-search.ts";
import { bindSearchEvents } from "./search-events.ts";

const TYPING_PAUSE_MS = 300;
/** A question costs more than a word, so it waits until it is more likely to be finished. */
const QUESTION_PAUSE_MS = 550;

let app: Pick<
  AppContext,
  | "fetchModels"
  | "renderLibrary"
  | "renderSidebar"
  | "setCollections"
  | "getServerTotal"
  | "setServerTotal"
  | "setServerPages"
  | "setCurrentPage"
  | "getSearchQuery"
  | "setSearchQuery"
  | "setActiveView"
  | "switchView"
> = standBy;
/** What stands in the box, as it was typed. */
let currentText = "";
/** Set while the pause in typing is awaited. */
let pendingRun: ReturnType<typeof setTimeout> | undefined;
let lastRun: Promise<void> | undefined;

export function initSearch(given: typeof app): void {
  app = given;
  bindSearchEvents(app);
  bindOwnSearch(app);
  bindSearchInput();
}

/** Brings the search box in line with the search, unless somebody is typing there. */
export function showSearchText(): void {
  const box = searchBox();
  const text = app.getSearchQuery();
  if (box && box !== document.activeElement && box.value !== text) box.value = text;
  showClearButton();
}

/** Whether what was typed has yet to be searched, or its results are on their way. */
export function isSearchUnderWay(): boolean {
  return pendingRun !== undefined || isOwnSearchUnderWay();
}

/** Waits for the pause in typing no longer. Done when the results are listed. */
export async function searchNow(): Promise<void> {
  if (pendingRun !== undefined) {
    dropPendingRun();
    lastRun = runSearch(currentText);
  }
  await lastRun;
}

async function runSearch(text: string): Promise<void> {
  if (isNaturalLanguageQuery(text)) {
    await runNaturalLanguageSearch(text);
    return;
  }
  await app.fetchModels(1);
  if (text.trim() && text === currentText && app.getServerTotal() === 0) await runSemanticSupplement(text);
}

function bindSearchInput(): void {
  const box = searchBox();
  if (!box) return;
  box.addEventListener("input", ({ isComposing }) => {
    if (!isComposing) typeText(box.value);
  });
  box.addEventListener("compositionend", () => typeText(box.value)); // only now are the characters there
  box.addEventListener("keydown", (event) => {
    if (event.key !== "Escape" || event.isComposing) return;
    event.preventDefault();
    if (box.value) clearSearch();
    box.blur();
  });
  byId("inline-search-clear")?.addEventListener("click", () => {
    clearSearch();
    box.focus();
  });
  document.addEventListener("keydown", (event) => {
    if (event.defaultPrevented || topLayer() || !matchesShortcut(event, "focusSearch")) return;
    event.preventDefault();
    box.focus();
    box.select();
  });
}

function typeText(text: string): void {
  currentText = text;
  app.setSearchQuery(text);
  showClearButton();
  endOwnSearch();
  dropPendingRun();
  const pauseMs = isNaturalLanguageQuery(text) ? QUESTION_PAUSE_MS : TYPING_PAUSE_MS;
  pendingRun = setTimeout(() => void searchNow(), pauseMs);
}

function dropPendingRun(): void {
  clearTimeout(pendingRun);
  pendingRun = undefined;
}

function clearSearch(): void {
  const box = searchBox();
  if (box) box.value = "";
  currentText = "";
  dropPendingRun();
  app.setSearchQuery("");
  showClearButton();
  endOwnSearch();
  void app.fetchModels(1);
}

function showClearButton(): void {
  setHidden("inline-search-clear", app.getSearchQuery() === "");
}

function searchBox(): HTMLInputElement | null {
  return byId<HTMLInputElement>("inline-search-input");
}
