import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Asset } from "../host-api.ts";
import { startPlugin } from "../host-stand-in.ts";

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

const file = { downloaded: true };
const assets: Asset[] = [
  { id: "a", name: "Dragon", sourceUrl: "https://makerworld.com/en/models/5-dragon", modelId: "5", files: [file] },
  { id: "b", name: "灯笼", sourceUrl: "https://makerworld.com.cn/en/models/5", modelId: "5", files: [file] },
  { id: "c", name: "Boat", sourceUrl: "boat", modelId: "6", files: [file, { downloaded: false }] },
  { id: "d", name: "Fox", modelId: "7", files: [file] },
  { id: "e", name: "Drawing" },
];
const designs: Record<string, object> = {
  "5": { title: "New dragon", instances: [{ id: 1 }, { id: 2 }] },
  "6": { instances: [{ id: 1 }], createdAt: "2026-01-01", updatedAt: "2026-02-01", slug: "boat" },
  "7": { instances: [{ id: 1 }], createdAt: 9, updatedAt: 9 },
};

test("each design is asked for in the region that the asset is from, and only where somebody is signed in", async () => {
  const { plugin, host } = await startPlugin({ signedIn: ["global"] });
  host.models.search.mockResolvedValue({ models: assets });
  host.outside.mockImplementation(async (url) => ({ body: designs[url.split("/").at(-1)!] }));
  const found = plugin._makerWorldUpdates();
  await vi.advanceTimersByTimeAsync(5000);
  expect(await found).toEqual({
    updates: [
      { id: "5", title: "New dragon", cover: null, slug: "", dbId: "a", region: "global" },
      { id: "6", title: "Boat", cover: null, slug: "boat", dbId: "c", region: "global" },
    ],
    checked: 5,
  });
  expect(host.outside.mock.calls.map(([url]) => new URL(url).hostname)).toEqual(Array(3).fill("api.bambulab.com"));
});

test("a design that can't be asked for is passed over, but a missing sign-in ends the check", async () => {
  const { plugin, host } = await startPlugin({ signedIn: ["china"] });
  host.models.search.mockResolvedValue({ models: assets.slice(1, 3) });
  host.outside.mockResolvedValueOnce({ status: 418 }).mockResolvedValue({ body: designs["6"]! });
  const found = plugin._makerWorldUpdates();
  await vi.advanceTimersByTimeAsync(1000);
  expect(await found).toMatchObject({ updates: [{ dbId: "c", region: "china" }] });

  const interrupted = expect(plugin._makerWorldUpdates()).rejects.toMatchObject({ code: "MAKERWORLD_AUTH_REQUIRED" });
  await plugin._logout("china");
  await vi.advanceTimersByTimeAsync(1000);
  await interrupted;
});
