/*
 * Draws the download queue from the plug-in's state: figures, progress bar, pause button and rows,
 * and the number on the tab's button. `_renderQueue` and `_updateQBadge` both count by status
 * through `countByStatus`, but neither calls the other. Rows are made once per queue item and only
 * refreshed afterwards.
 */
import { el } from "../../shared/element.ts";
import { setHidden, setText } from "../drawer/drawer-elements.ts";
import type { DownloadQueue, MakerWorld, MakerWorldQueueItem } from "../makerworld.ts";

const SHOWN_ITEMS = 150;
const SOURCE_LABELS: Readonly<Record<string, string>> = {
  favorites: "makerworld.srcFavorites",
  update: "makerworld.srcUpdate",
};

/** Shows how far the queue is, on its tab and on the tab's button. */
export const queueView: Pick<DownloadQueue, "_renderQueue" | "_updateQBadge"> & ThisType<MakerWorld> = {
  _renderQueue() {
    const list = this._q("mwp-q-list");
    if (!list) return;
    // Released before the rows are replaced; observing starts again at the end, when the new rows
    // are in the list, and only if this tab is open.
    this._releaseImages("queue");
    const { items, running, paused } = this._queue;
    const { done, skipped, failed, waiting } = countByStatus(items);
    const ended = done + skipped + failed;
    const stats = this._t("makerworld.queueStats", items.length, done, skipped, failed, waiting);
    setText(this, "mwp-q-stats", items.length > 0 ? stats : this._t("makerworld.queueEmpty"));
    const bar = this._q("mwp-q-bar-fill");
    // With 5 of 8 items ended, 62.5 is rounded to 63%. An empty queue is divided by 1 and gives
    // 0%.
    if (bar) bar.style.width = `${Math.round((ended / (items.length || 1)) * 100)}%`;
    setHidden(this, "mwp-q-pause", !running && !paused);
    setText(this, "mwp-q-pause", this._t(paused ? "makerworld.resumeBtn" : "makerworld.pauseBtn"));
    // The end of the queue comes first: of 200 items, the last 150 are shown, beginning with
    // number 200. The figures above still count them all.
    const shown = items.slice(-SHOWN_ITEMS).reverse();
    const hint = () => el("p", { className: "hint mwp-q-empty" }, this._t("makerworld.queueEmptyHint"));
    list.replaceChildren(...(items.length > 0 ? shown.map((item) => rowOf(this, item)) : [hint()]));
    if (this._tab === "queue") this._observeImages("queue");
  },

  _updateQBadge() {
    const badge = this._panel?.querySelector<HTMLElement>(".mwp-q-badge");
    if (!badge) return;
    const { waiting } = countByStatus(this._queue.items);
    badge.textContent = String(waiting);
    badge.hidden = waiting === 0;
  },
};

function countByStatus(items: readonly MakerWorldQueueItem[]) {
  const counts = { pending: 0, running: 0, done: 0, skipped: 0, failed: 0, cancelled: 0 };
  // A status without a key in `counts` would yield NaN, so a new status needs its zero there.
  for (const { status } of items) counts[status]++;
  return { ...counts, waiting: counts.pending + counts.running };
}

/** They are kept: a picture in a new row would be missing for a moment, and a busy queue is drawn every few seconds. */
const rows = new WeakMap<MakerWorldQueueItem, ReturnType<typeof createRow>>();

function rowOf(plugin: MakerWorld, item: MakerWorldQueueItem): HTMLElement {
  // The key is the item object itself. An item changed in place keeps its row, while a copy of it
  // gets a new one.
  const row = rows.get(item) ?? createRow(item);
  rows.set(item, row);
  row.show(plugin, item);
  return row.root;
}

function createRow({ id, title, cover }: MakerWorldQueueItem) {
  const name = title || id;
  const picture = el("img", { className: "mwp-q-img", alt: "" });
  // Kept in the data attribute, not in `src`, so making a row doesn't load the picture yet.
  picture.dataset.src = cover ?? "";
  const origin = el("div", { className: "mwp-q-source cut" });
  const state = el("span");
  const texts = el(
    "div",
    { className: "mwp-q-text" },
    el("div", { className: "mwp-q-title cut", title: name }, name),
    origin,
  );
  return { root: el("div", { className: "mwp-q-item" }, picture, texts, state), show };

  function show(plugin: MakerWorld, { source, error, status }: MakerWorldQueueItem): void {
    origin.textContent = [describeSource(plugin, source), error].filter(Boolean).join(" · ");
    origin.title = origin.textContent;
    state.className = `mwp-q-status ${status}`;
    state.textContent = plugin._t(`makerworld.status.${status}`);
  }
}

function describeSource({ _t }: MakerWorld, source: string): string {
  const label = SOURCE_LABELS[source];
  // For example, `bulk:lamp` becomes `🔍 lamp`; a source without that prefix is shown as it is.
  return label ? _t(label) : source.replace(/^bulk:/, "🔍 ");
}
