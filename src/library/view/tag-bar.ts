import { type AppContext, standBy } from "../../shell/app-context.ts";
import type { LibraryScope } from "../../shell/assets/library-filter-state.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { byId, el, setText } from "../../shell/element.ts";
import { onLanguageChanged, translate } from "../../shell/i18n.ts";
import { grouped } from "../../texts/wording.ts";
import { showSearchText } from "../search/search.ts";
import { setScope } from "../sidebar/sidebar.ts";

const MAX_TAGS = 20;

let app: Pick<
  AppContext,
  "fetchModels" | "getServerStats" | "getServerTotal" | "getScopeSummary" | "getModels" | "getActiveView"
> = standBy;
/** The figures that the pills stand for at present. */
let shownStamp = "";

export function initTagBar(given: typeof app): void {
  app = given;
  onLanguageChanged(() => {
    shownStamp = "";
    renderTagBar();
  });
}

/** Says above the grid how many assets and files there are: in the given list, else in the whole scope. */
export function updateStats(assets?: Asset[], total?: number): void {
  const listed = assets ?? app.getModels();
  const summary = assets ? null : app.getScopeSummary();
  const count = total ?? summary?.assets ?? listed.length;
  setText("library-result-count", translate("libraryCommand.resultCount", count));
  setText("stat-files", translate("libraryCommand.fileCount", summary?.files ?? countFiles(listed)));
}

/** Draws the pills for sources and tags, and brings the search box in line with the search. */
export function renderTagBar(): void {
  showSearchText();
  const bar = byId("tag-bar");
  if (!bar) return;
  const figures = collectFigures();
  const scope = app.getActiveView();
  const stamp = JSON.stringify([figures, scope]);
  if (stamp === shownStamp) return;
  shownStamp = stamp;
  const { total, sources, tags } = figures;
  bar.replaceChildren(
    pill(translate("tagBar.allLabel", total), { type: "all", id: null }),
    ...sources.map(([id, count]) => pill(`${sourceText(id)} (${grouped(count)})`, { type: "source", id })),
    ...tags.map((tag) => pill(tag, { type: "tag", id: tag })),
  );
}

/** The server's figures, or without them those of the loaded assets. */
function collectFigures() {
  const stats = app.getServerStats();
  const models = app.getModels();
  const sources = stats?.sources.map(({ source, cnt }) => [source, cnt] as const);
  const tags = stats?.tags.map(({ tag }) => tag);
  return {
    total: stats?.total ?? app.getServerTotal(),
    sources: sources ?? countEach(models.map(({ source }) => source ?? "")),
    tags: (tags ?? countEach(models.flatMap((asset) => asset.tags ?? [])).map(([tag]) => tag)).slice(0, MAX_TAGS),
  };
}

function pill(text: string, scope: LibraryScope): HTMLElement {
  const active = app.getActiveView();
  const isActive = active.type === scope.type && active.id === scope.id;
  const button = el("button", { type: "button", className: "filter", "aria-pressed": isActive }, text);
  button.addEventListener("click", () => {
    setScope(scope);
    void app.fetchModels(1);
  });
  return button;
}

function sourceText(source: string | null): string {
  if (source === "makerworld") return translate("tagBar.source.makerworld");
  return translate(source === "local" ? "tagBar.source.local" : "tagBar.source.web");
}

/** How often each value occurs, the most frequent first. */
function countEach(values: readonly string[]): [value: string, count: number][] {
  const counts = new Map<string, number>();
  for (const value of values) counts.set(value, (counts.get(value) ?? 0) + 1);
  return [...counts].sort(([, one], [, other]) => other - one);
}

/** A file that an asset lists twice counts once. */
function countFiles(assets: readonly Asset[]): number {
  return assets.reduce((sum, { files = [] }) => {
    const names = files.map(({ name, localName }) => JSON.stringify([name || localName, localName]));
    return sum + new Set(names).size;
  }, 0);
}
