import type { AppContext } from "../../shell/app-context.ts";
import type { Asset, Collection } from "../../shell/assets/library-records.ts";
import { downloadedFiles } from "../asset-facts.ts";
import { matchSmartRules } from "../collections/smart-rules.ts";

const WEEK_MS = 7 * 86_400_000;

type Library = Pick<
  AppContext,
  "getModels" | "getServerStats" | "getTrashModels" | "getBrowseHistory" | "getHistoryCount"
>;

/** How many assets each fixed scope holds: the server's figures, or without them those of what is loaded. */
export function countFixedScopes(library: Library) {
  const stats = library.getServerStats();
  const assets = library.getModels();
  return {
    all: stats?.total ?? assets.length,
    inbox: stats?.inboxCnt ?? 0,
    recent: stats?.recentCnt ?? assets.filter(isRecent).length,
    history: library.getHistoryCount() ?? countLoaded(assets, library.getBrowseHistory()),
    nofiles: stats
      ? stats.total - stats.withFiles
      : assets.filter((asset) => downloadedFiles(asset).length === 0).length,
    trash: library.getTrashModels().length,
  };
}

export function countProject({ id }: Collection, { getServerStats, getModels }: Library): number {
  const counts = getServerStats()?.collectionCounts;
  return counts ? (counts[id] ?? 0) : getModels().filter((asset) => asset.collectionId === id).length;
}

export function countSmartView({ id, rules }: Collection, { getServerStats, getModels }: Library): number {
  const counts = getServerStats()?.smartCounts;
  return counts ? (counts[id] ?? 0) : getModels().filter((asset) => matchSmartRules(asset, rules)).length;
}

function isRecent({ addedAt }: Asset): boolean {
  return (addedAt ?? "") >= new Date(Date.now() - WEEK_MS).toISOString();
}

function countLoaded(assets: readonly Asset[], ids: readonly string[]): number {
  const wanted = new Set(ids);
  return assets.filter((asset) => wanted.has(asset.id)).length;
}
