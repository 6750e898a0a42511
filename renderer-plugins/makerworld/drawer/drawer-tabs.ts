/*
 * Builds the search, queue and auto panels of the drawer and wires their controls to the plugin.
 * The elements come out nearly empty and carry fixed ids, by which the plugin's other methods find
 * and fill them later. Handlers hold no state of their own: they call the plugin, or change its
 * `_queue` and then have it drawn again. The search panel alone starts visible, which agrees with
 * the tab that `_buildPanel` sets.
 */
import { el } from "../../shared/element.ts";
import type { MakerWorld, SearchSort } from "../makerworld.ts";
import { createButton, createField, createRow, createStatusLine } from "./drawer-controls.ts";

/**
 * The first entry is what the select shows at the start, so a keyword search is sorted by likes
 * until somebody chooses otherwise.
 */
const SORTS: readonly [SearchSort, string][] = [
  ["likeCount", "makerworld.sortLikeCount"],
  ["publishTime", "makerworld.sortPublishTime"],
  ["downloadCount", "makerworld.sortDownloadCount"],
];
/**
 * Each value is also the end of its button's id and the button's `data-sort`.
 */
const HOT_LISTS: readonly [SearchSort, string][] = [
  ["likeCount", "makerworld.hotLikeCount"],
  ["downloadCount", "makerworld.hotDownloadCount"],
  ["publishTime", "makerworld.hotPublishTime"],
];

export function createSearchTab(plugin: MakerWorld): HTMLElement {
  const t = plugin._t;
  const search = () => plugin._doSearch(1);
  const sort = el(
    "select",
    { id: "mwp-sort", ariaLabel: t("makerworld.sort") },
    ...SORTS.map(([value, label]) => el("option", { value }, t(label))),
  );
  // `_search.q` is empty before the first search and while a hot list is shown, so a new order
  // alone starts nothing then. Otherwise the search takes the text that is in the field now, from
  // page 1.
  sort.addEventListener("change", () => plugin._search.q && search());
  const hotLists = HOT_LISTS.map(([value, label]) => {
    const button = createButton(`mwp-hot-${value}`, t(label), () => plugin._doHotSearch(value), {
      className: "btn btn-quiet btn-small",
    });
    button.dataset.sort = value;
    return button;
  });
  return createTab(
    "search",
    el(
      "div",
      { className: "mwp-bar" },
      createField("mwp-q", t("makerworld.searchPlaceholder"), search),
      el("span", { className: "select boxed" }, sort, el("i", { ariaHidden: "true" }, "▾")),
      createButton("mwp-search-btn", t("browserTabs.searchBtn"), search),
    ),
    el("div", { id: "mwp-hot-bar", className: "mwp-bar" }, t("makerworld.hotListLabel"), ...hotLists),
    el(
      "div",
      { id: "mwp-results-header", className: "mwp-bar", hidden: true },
      el("p", { id: "mwp-results-title", className: "cut", role: "status" }),
      createButton("mwp-select-all", t("folderView.selectAll"), () => plugin._selectAll(), {
        className: "btn btn-quiet btn-small",
      }),
      createButton("mwp-batch-dl", "", () => plugin._batchDownload(), {
        className: "btn btn-small btn-primary",
        hidden: true,
      }),
      createPages("mwp-pag-top"),
    ),
    el("div", { id: "mwp-body", className: "scroll" }, el("div", { id: "mwp-grid" })),
    createPages("mwp-pag"),
  );

  // Two of these stand above and below the results. They stay empty and hidden until `_renderPag`
  // gives both the same buttons.
  function createPages(id: string): HTMLElement {
    const pages = el("div", {
      id,
      className: "mwp-pages",
      role: "group",
      ariaLabel: t("makerworld.pages"),
      hidden: true,
    });
    pages.dataset.repeated = "true";
    return pages;
  }
}

export function createQueueTab(plugin: MakerWorld): HTMLElement {
  const t = plugin._t;
  const small = { className: "btn btn-quiet btn-small" };
  const fill = el("i", { id: "mwp-q-bar-fill", style: "width: 0" });
  return createTab(
    "queue",
    el(
      "div",
      { className: "mwp-bar" },
      el("p", { id: "mwp-q-stats", className: "num" }, t("makerworld.queueEmpty")),
      createButton("mwp-q-pause", t("makerworld.pauseBtn"), pauseOrResume, { ...small, hidden: true }),
      createButton("mwp-q-clear", t("makerworld.clearCompletedBtn"), clearCompleted, small),
      createButton("mwp-q-cancel", t("makerworld.cancelPendingBtn"), cancelPending, {
        className: `${small.className} danger`,
      }),
    ),
    el("div", { id: "mwp-q-bar-wrap", className: "bar" }, fill),
    el("div", { id: "mwp-q-list", className: "scroll" }),
  );

  // The flag is turned before `_queueStart` is called, so that the start finds the queue no longer
  // paused. Pausing only sets the flag and leaves the items as they are.
  function pauseOrResume(): void {
    plugin._queue.paused = !plugin._queue.paused;
    if (!plugin._queue.paused) plugin._queueStart();
    plugin._renderQueue();
  }

  // Failed and cancelled designs go as well as the finished ones: of done, failed, pending and
  // running, the last two stay. The list is replaced, not changed, so an array taken from `items`
  // earlier is out of date afterwards.
  function clearCompleted(): void {
    plugin._queue.items = plugin._queue.items.filter(({ status }) => status === "pending" || status === "running");
    showChange();
  }

  /** What is being downloaded comes to its end. */
  function cancelPending(): void {
    // The queue stays paused after this, until the pause button is pressed again. Cancelled items
    // remain in the list until they are cleared.
    plugin._queue.paused = true;
    for (const item of plugin._queue.items) if (item.status === "pending") item.status = "cancelled";
    showChange();
  }

  // For changes to the items themselves: the stored queue, the list and the badge on the tab must
  // all follow.
  function showChange(): void {
    plugin._queueSave();
    plugin._renderQueue();
    plugin._updateQBadge();
  }
}

export function createAutoTab(plugin: MakerWorld): HTMLElement {
  const t = plugin._t;
  const start = createButton("mwp-bulk-start", t("makerworld.addToQueueBtn"), () => plugin._bulkDownloadByKeyword());
  const most = createField("mwp-bulk-max", "");
  const mostName = t("makerworld.maxDownloadTitle");
  // The browser applies `min` and `max` to the arrows and to validation only. A typed 5000 stays
  // in the field, so whoever reads the value must limit it.
  Object.assign(most, { type: "number", min: "10", max: "1000", value: "100", title: mostName, ariaLabel: mostName });
  return createTab(
    "auto",
    createTask(
      "makerworld.bulkDownloadTitle",
      "makerworld.bulkDownloadDesc",
      createRow(createField("mwp-bulk-kw", t("makerworld.keywordPlaceholder")), most, start),
      el("p", { className: "hint" }, t("makerworld.bulkHint")),
    ),
    createTask(
      "makerworld.syncFavTitle",
      "makerworld.syncFavDesc",
      createButton("mwp-sync-fav", t("makerworld.syncFavBtn"), () => plugin._syncFavorites()),
      createStatusLine("mwp-fav-status"),
    ),
    createTask(
      "makerworld.checkUpdatesTitle",
      "makerworld.checkUpdatesDesc",
      createButton("mwp-check-updates", t("makerworld.checkUpdatesBtn"), () => plugin._checkUpdates()),
      createStatusLine("mwp-update-status"),
    ),
  );

  // Takes the keys of the title and description and translates them here, while the content comes
  // as finished elements.
  function createTask(title: string, description: string, ...content: HTMLElement[]): HTMLElement {
    const heading = el("h3", { className: "title" }, t(title));
    return el("section", { className: "mwp-task" }, heading, el("p", {}, t(description)), ...content);
  }
}

/**
 * The name ties a panel to its tab button: "queue" gives the panel `mwp-tab-queue`, labelled by
 * `mwp-queue-tab`. `_switchTab` builds the same panel id from the button's `data-tab`, so the
 * names must agree.
 */
function createTab(name: string, ...content: HTMLElement[]): HTMLElement {
  const tab = el("div", { id: `mwp-tab-${name}`, className: "mwp-tab", role: "tabpanel", hidden: name !== "search" });
  tab.setAttribute("aria-labelledby", `mwp-${name}-tab`);
  tab.append(...content);
  return tab;
}
