import type { LibraryStats } from "../../../common/library-figures.ts";
import { openBookmark } from "../../browser/browser-tabs.ts";
import type { AppContext } from "../../shell/app-context.ts";
import type { LibraryFilters } from "../../shell/assets/library-filter-state.ts";
import { isOfferedHere } from "../../shell/desktop-bridge.ts";
import { el } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { icon } from "../../shell/icon-element.ts";
import { isNarrowed } from "../listing/model-query.ts";

/** Why there is nothing to list. */
export type EmptyReason = "first-run" | "empty-project" | "no-match";

type Starts = Pick<AppContext, "chooseFolderToImport" | "openModal">;

export function whyEmpty(library: {
  filters: LibraryFilters;
  total: number;
  stats: LibraryStats | null;
  hasSearchResults: boolean;
}): EmptyReason {
  const { filters, total, stats, hasSearchResults } = library;
  if (hasSearchResults || total > 0 || isNarrowed(filters)) return "no-match";
  if (filters.scope.type === "project") return "empty-project";
  // Without the stats nobody knows whether the library is empty.
  return filters.scope.type === "all" && stats?.total === 0 ? "first-run" : "no-match";
}

/** What stands in the place of the cards. */
export function createEmptyState(reason: EmptyReason, app: Starts): HTMLElement {
  if (reason === "first-run") return firstRun(app);
  const message = reason === "empty-project" ? translate("libraryStart.project") : translate("noMatch");
  return el("div", { className: "empty" }, el("p", {}, message));
}

/** Two ways in, two places to look, and the shortest way of all. */
function firstRun(app: Starts): HTMLElement {
  return el(
    "div",
    { className: "empty" },
    icon("package", 24),
    el("h2", {}, translate("emptyHint")),
    el("p", {}, translate("html.safeStorageModeHint")),
    el(
      "div",
      { className: "starts" },
      startButton("btn btn-primary", "folder", translate("libraryStart.folder"), () => app.chooseFolderToImport()),
      startButton("btn", "plus", translate("emptyAddFirstBtn"), () => app.openModal("upload")),
      ...(isOfferedHere("browserWorkspace")
        ? [siteButton("MakerWorld", "makerworld"), siteButton("Printables", "printables")]
        : []),
    ),
    el("p", { className: "hint" }, translate("emptyDropHint")),
  );
}

function siteButton(site: string, bookmarkId: string): HTMLElement {
  return startButton("btn btn-quiet", "compass", translate("libraryStart.browse", site), () =>
    openBookmark(bookmarkId),
  );
}

function startButton(className: string, iconName: string, text: string, onClick: () => void): HTMLElement {
  const button = el("button", { type: "button", className }, icon(iconName), text);
  button.addEventListener("click", onClick);
  return button;
}
