import { pause } from "../../shared/pause.ts";
import { markActive, readValue, setEnabled, setValue, showStatus } from "../drawer/drawer-elements.ts";
import { showOn } from "../drawer/run-button.ts";
import { showSearchPage } from "../drawer/search-view.ts";
import { type DownloadQueue, type MakerWorld, type MakerWorldDesignRef, PAGE } from "../makerworld.ts";

type BulkActions = Pick<DownloadQueue, "_bulkDownloadByKeyword" | "_syncFavorites" | "_checkUpdates" | "_doHotSearch">;

const DESIGNS_WANTED = { least: 10, most: 1000, usual: 100 };

/** What finds many designs at once: most of it fills the queue, the hot lists fill the grid. */
export const bulkActions: BulkActions & ThisType<MakerWorld> = {
  async _bulkDownloadByKeyword() {
    const keyword = readValue(this, "mwp-bulk-kw").trim();
    if (!keyword) {
      this._api.ui.notify(this._t("makerworld.pleaseEnterKeyword"), "warning");
      return;
    }
    const button = this._q<HTMLButtonElement>("mwp-bulk-start");
    showOn(button, this._t("makerworld.loadingEllipsis"), "disabled");
    try {
      const added = await queueAllOf(this, keyword, readWanted(readValue(this, "mwp-bulk-max")));
      if (this._deactivating) return;
      this._api.ui.notify(this._t("makerworld.addedToQueueToast", keyword, added), "success");
      this._switchTab("queue");
      this._queueStart();
    } catch (error) {
      this._api.ui.notify(this._t("makerworld.searchFailedPrefix", this._errorMessage(error)), "error");
    } finally {
      showOn(button, this._t("makerworld.addToQueueBtn"));
    }
  },

  _syncFavorites() {
    return queueFound(this, {
      button: "mwp-sync-fav",
      status: "mwp-fav-status",
      source: "favorites",
      texts: {
        busy: "makerworld.gettingFavorites",
        none: "makerworld.noFavorites",
        found: "makerworld.favSyncedToast",
      },
      find: async () => (await this._makerWorldFavorites({ limit: 100 })).list,
    });
  },

  _checkUpdates() {
    return queueFound(this, {
      button: "mwp-check-updates",
      status: "mwp-update-status",
      source: "update",
      texts: {
        busy: "makerworld.checkingUpdates",
        none: "makerworld.allUpToDate",
        found: "makerworld.updatesFoundToast",
      },
      find: async () => (await this._makerWorldUpdates()).updates,
    });
  },

  async _doHotSearch(sort = "likeCount", page = 1) {
    const label = this._q(`mwp-hot-${sort}`)?.textContent;
    await showSearchPage(this, {
      keyword: "",
      sort,
      page,
      hotSort: sort,
      loadingText: "makerworld.loadingEllipsis",
      titleOf: (total, pages) => this._t("makerworld.hotResultsHeader", label, total, page, pages),
      onBegun: () => {
        setValue(this, "mwp-q", "");
        for (const button of this._q("mwp-hot-bar")?.querySelectorAll<HTMLElement>("[data-sort]") ?? []) {
          markActive(button, button.dataset.sort === sort);
        }
      },
    });
  },
};

interface Finder {
  /** The ids of the button that starts it and of the line that tells how it goes. */
  button: string;
  status: string;
  source: string;
  texts: { busy: string; none: string; found: string };
  find(): Promise<readonly MakerWorldDesignRef[]>;
}

async function queueFound(plugin: MakerWorld, { button: buttonId, status, source, texts, find }: Finder) {
  const button = plugin._q<HTMLButtonElement>(buttonId);
  setEnabled(button, false);
  showStatus(plugin, status, plugin._t(texts.busy), "busy");
  try {
    const found = await find();
    if (plugin._deactivating) return;
    if (found.length === 0) {
      showStatus(plugin, status, plugin._t(texts.none), "ok");
      return;
    }
    const added = plugin._queueAdd(found, source);
    showStatus(plugin, status, plugin._t(texts.found, found.length, added), "ok");
    plugin._switchTab("queue");
    plugin._queueStart();
  } catch (error) {
    showStatus(plugin, status, `✗ ${plugin._errorMessage(error)}`, "error");
  } finally {
    setEnabled(button, true);
  }
}

/** Adds whole pages, so that a few more than wanted may come. Answers how many are new. */
async function queueAllOf(plugin: MakerWorld, keyword: string, wanted: number): Promise<number> {
  const region = plugin._activeRegion();
  let added = 0;
  for (let offset = 0; offset < wanted && !plugin._deactivating; ) {
    const page = { region, limit: PAGE, offset, sort: "likeCount" } as const;
    const { list, total } = await plugin._makerWorldSearch(keyword, page);
    if (list.length === 0 || plugin._deactivating) break;
    added += plugin._queueAdd(list, `bulk:${keyword}`);
    offset += PAGE;
    if (offset >= total || added >= wanted) break;
    await pause(1000, 2000);
  }
  return added;
}

function readWanted(text: string): number {
  const { least, most, usual } = DESIGNS_WANTED;
  const wanted = Number.parseInt(text, 10);
  return Number.isNaN(wanted) ? usual : Math.min(Math.max(wanted, least), most);
}
