import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { MakerWorldQueueItem } from "../makerworld.ts";
import { startDownloads } from "./download-stand-in.ts";

beforeEach(() => {
  vi.useFakeTimers();
  localStorage.clear();
});
afterEach(() => {
  vi.useRealTimers();
  document.body.replaceChildren();
});

const design = (id: number, region: "global" | "china" = "global") => ({
  id: String(id),
  title: `Design ${id}`,
  region,
});
const designs = (count: number) => Array.from({ length: count }, (_, index) => design(index + 1));
const item = (id: number, status: MakerWorldQueueItem["status"]) => ({
  ...design(id),
  status,
  source: "update",
  addedAt: 0,
});
const stored = (): MakerWorldQueueItem[] => JSON.parse(localStorage.getItem("mwp-queue")!);
const textOf = (id: string) => document.getElementById(id)!.textContent;

/** Each design has one profile; asking for one of the `refused` is answered with 418. */
const cloud =
  (refused: readonly number[] = []) =>
  (path: string) => {
    const id = /design\/(\d+)$/.exec(path)?.[1];
    if (refused.includes(Number(id))) return 418;
    return id ? { instances: [{ id }] } : { url: "https://files.bambulab.com/a" };
  };

test("a queue of a thousand is whole after a restart, and only what has ended is limited", async () => {
  const { plugin } = await startDownloads();
  plugin._queue.items = Array.from({ length: 400 }, (_, index) => item(10_000 + index, "done"));
  expect(plugin._queueAdd(designs(1000), "favorites")).toBe(1000);
  plugin._queue.items[400]!.status = "running";
  plugin._queueSave();
  const again = await startDownloads();
  const ids = again.plugin._queue.items.map(({ id, status }) => `${status} ${id}`);
  const ended = Array.from({ length: 300 }, (_, index) => `done ${10_100 + index}`);
  expect(ids).toEqual([...ended, ...designs(1000).map(({ id }) => `pending ${id}`)]);
  await vi.runAllTimersAsync();
  expect(again.asked).toEqual([]); // it waits until the user says so
  localStorage.setItem("mwp-queue", "[{");
  expect((await startDownloads()).plugin._queue.items).toEqual([]);
});

test("a design waits once, but its number is another design in the other region", async () => {
  const { plugin } = await startDownloads();
  plugin._queue.items = [item(1, "done"), item(2, "failed"), item(3, "cancelled")];
  const found = [design(1), design(2), design(3), design(4), design(4), design(4, "china")];
  expect(plugin._queueAdd(found, "favorites")).toBe(3);
  expect(plugin._queue.items.slice(3).map(({ id, region }) => `${region} ${id}`)).toEqual([
    "global 2",
    "global 4",
    "china 4",
  ]);
  expect(document.querySelector(".mwp-q-badge")).toMatchObject({ textContent: "3", hidden: false });
});

test("a refusal stops the queue, which goes on when told to", async () => {
  const refused = [3];
  const { plugin, notices } = await startDownloads({ cloud: cloud(refused) });
  plugin._queueAdd(designs(5), "bulk:dragon");
  plugin._switchTab("queue");
  plugin._queueStart();
  await vi.runAllTimersAsync();
  const states = () => plugin._queue.items.map(({ status }) => status);
  expect(states()).toEqual(["done", "done", "failed", "pending", "pending"]);
  expect(notices()).toEqual(["warning: makerworld.requestBlocked"]);
  expect(plugin._downloadRecovery).toMatchObject({ kind: "queue", queueItem: plugin._queue.items[2] });
  expect([textOf("mwp-q-pause"), textOf("mwp-q-stats")]).toEqual([
    "makerworld.resumeBtn",
    "makerworld.queueStats 5 2 0 1 2",
  ]);
  expect([...document.querySelectorAll(".mwp-q-item")].map((row) => row.textContent)[2]).toBe(
    "Design 3🔍 dragon · makerworld.requestBlockedmakerworld.status.failed",
  );
  expect(stored().map(({ status }) => status)).toEqual(states());
  document.getElementById("mwp-q-pause")!.click();
  await vi.runAllTimersAsync();
  expect(states()).toEqual(["done", "done", "failed", "done", "done"]);
});

test("a pause between two designs keeps the worker, and there is never a second one", async () => {
  const { plugin, asked } = await startDownloads({ cloud: cloud() });
  const started = () => asked.filter((path) => /design\/\d+$/.test(path)).length;
  const pause = () => document.getElementById("mwp-q-pause")!.click();
  plugin._queueAdd(designs(3), "update");
  plugin._queueStart();
  await vi.waitFor(() => expect(stored()[0]!.status).toBe("done"));
  pause();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(started()).toBe(1);
  pause();
  plugin._queueStart();
  await vi.advanceTimersByTimeAsync(2000);
  expect(started()).toBe(2);
});

test("what ends after the plug-in has ended changes nothing that was stored since", async () => {
  const { plugin, models } = await startDownloads({ cloud: cloud() });
  let finish = () => {};
  models.importRemote.mockReturnValue(new Promise((resolve) => (finish = () => resolve({ files: [] }))));
  plugin._queueAdd(designs(1), "update");
  plugin._queueStart();
  await vi.waitFor(() => expect(models.importRemote).toHaveBeenCalled());
  await plugin.deactivate();
  expect(stored()).toMatchObject([{ id: "1", status: "pending" }]);
  const next = await startDownloads();
  next.plugin._queueAdd([design(2)], "update");
  finish();
  await vi.runAllTimersAsync();
  expect(stored()).toMatchObject([{ id: "1", status: "pending" }, { id: "2" }]);
});

const searches: [wanted: string, total: number, pages: number][] = [
  ["5", 30, 1],
  ["5", 500, 1],
  ["", 500, 3],
  ["5000", 5000, 21],
];
test.each(searches)("of %j wanted and %i found designs, %i pages are queued whole", async (wanted, total, pages) => {
  const { plugin, asked, notices } = await startDownloads({
    cloud: (path) => {
      const { searchParams } = new URL(path, "https://any.example");
      if (!path.includes("search-service")) return 404;
      const offset = Number(searchParams.get("offset"));
      return { total, hits: designs(Math.min(total, offset + 48)).slice(offset) };
    },
  });
  document.querySelector<HTMLInputElement>("#mwp-bulk-kw")!.value = " dragon ";
  document.querySelector<HTMLInputElement>("#mwp-bulk-max")!.value = wanted;
  const start = vi.spyOn(plugin, "_queueStart").mockImplementation(() => {});
  void plugin._bulkDownloadByKeyword();
  await vi.runAllTimersAsync();
  expect(asked).toHaveLength(pages);
  const added = Math.min(total, pages * 48);
  expect(plugin._queue.items).toHaveLength(added);
  expect(notices()).toEqual([`success: makerworld.addedToQueueToast dragon ${added}`]);
  expect([plugin._tab, start.mock.calls.length]).toEqual(["queue", 1]);
});
