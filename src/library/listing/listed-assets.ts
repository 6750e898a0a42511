import type { AppContext } from "../../shell/app-context.ts";
import type { Asset } from "../../shell/assets/library-records.ts";

/** Which assets the grid lists, in which order, when no search has put its own results there. */
export function chooseListed({
  getActiveView,
  getModels,
  getTrashModels,
  getBrowseHistory,
  getSearchQuery,
}: Pick<
  AppContext,
  "getActiveView" | "getModels" | "getTrashModels" | "getBrowseHistory" | "getSearchQuery"
>): Asset[] {
  const { type } = getActiveView();
  if (type === "trash") return withNameLike(getTrashModels(), getSearchQuery());
  if (type === "history") return inOrderOf(getBrowseHistory(), getModels());
  return getModels();
}

/** Trash, history and a search's own results are put together here: the server neither counts nor orders them. */
export function isListedHere({
  getActiveView,
  getSearchOverride,
}: Pick<AppContext, "getActiveView" | "getSearchOverride">): boolean {
  return ["trash", "history"].includes(getActiveView().type) || getSearchOverride() !== null;
}

/** The first list followed by what only the second one holds. */
export function joinWithoutTwins(first: readonly Asset[], second: readonly Asset[]): Asset[] {
  const known = new Set(first.map((asset) => asset.id));
  return [...first, ...second.filter((asset) => !known.has(asset.id))];
}

function withNameLike(assets: readonly Asset[], text: string): Asset[] {
  const wanted = text.toLowerCase();
  return assets.filter((asset) => (asset.name ?? "").toLowerCase().includes(wanted));
}

function inOrderOf(ids: readonly string[], assets: readonly Asset[]): Asset[] {
  const byId = new Map(assets.map((asset) => [asset.id, asset]));
  return ids.flatMap((id) => byId.get(id) ?? []);
}
