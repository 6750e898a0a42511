import { pause } from "../../shared/pause.ts";
import { isChallenge } from "../cloud/cloud-refusals.ts";
import type { DownloadQueue, MakerWorld, MakerWorldDownloadOutcome, MakerWorldQueueItem } from "../makerworld.ts";
import { bulkActions } from "./bulk-actions.ts";
import { describeMissing } from "./download-outcome.ts";
import { storeQueue } from "./queue-storage.ts";
import { queueView } from "./queue-view.ts";

/** Downloads one design after another, and goes on after a restart when the user says so. */
export const downloadQueue: DownloadQueue & ThisType<MakerWorld> = {
  ...queueView,
  ...bulkActions,

  _queueSave() {
    storeQueue(this._queue.items);
  },

  _queueAdd(designs, source) {
    const { items } = this._queue;
    const known = new Set(items.filter(({ status }) => status !== "failed").map(designKey));
    const countBefore = items.length;
    for (const design of designs) {
      if (known.has(designKey(design))) continue;
      known.add(designKey(design));
      items.push({ ...design, status: "pending", source: design.source ?? source, addedAt: Date.now() });
    }
    this._queueSave();
    this._updateQBadge();
    if (this._tab === "queue") this._renderQueue();
    return items.length - countBefore;
  },

  _queueStart() {
    if (!this._queue.running && !this._queue.paused) void this._queueWorker();
  },

  async _queueWorker() {
    this._queue.running = true;
    this._renderQueue();
    while (!this._deactivating) {
      if (this._queue.paused) {
        await pause(500);
        continue;
      }
      const item = nextPending(this);
      if (!item) break;
      item.status = "running";
      this._renderQueue();
      this._updateQBadge();
      await download(this, item);
      // The end of the plug-in has stored the queue, and a new start of it may have done so since.
      if (this._deactivating) break;
      this._queueSave();
      this._renderQueue();
      this._updateQBadge();
      if (this._queue.paused) break;
      if (nextPending(this)) await pause(3000, 6000);
    }
    this._queue.running = false;
    this._renderDownloadRecovery();
    this._renderQueue();
    this._updateQBadge();
  },
};

async function download(plugin: MakerWorld, item: MakerWorldQueueItem): Promise<void> {
  const fail = (reason: string) => Object.assign(item, { status: "failed", error: reason });
  try {
    const outcome = (await plugin._grabOne(item, null, { queueItem: item }))!; // without a button, failures are thrown
    if (outcome.profileOutcome === "complete") completeItem(item, outcome);
    else fail(describeMissing(plugin, outcome));
  } catch (error) {
    fail(plugin._errorMessage(error));
    if (isChallenge(error as object) && !plugin._deactivating) {
      plugin._queue.paused = true;
      plugin._api.ui.notify(plugin._errorMessage(error), "warning");
    }
  }
  if (plugin._deactivating) item.status = "pending";
}

/** For when all of the design is in the library, whoever has downloaded it. */
export function completeItem(item: MakerWorldQueueItem, { duplicate }: MakerWorldDownloadOutcome): void {
  item.status = duplicate ? "skipped" : "done";
  delete item.error;
}

function nextPending({ _queue }: MakerWorld): MakerWorldQueueItem | undefined {
  return _queue.items.find(({ status }) => status === "pending");
}

/** The same number is another design in the other region. */
function designKey({ region, id }: Pick<MakerWorldQueueItem, "region" | "id">): string {
  return `${region} ${id}`;
}
