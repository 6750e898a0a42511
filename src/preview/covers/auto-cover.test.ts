import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { apiClient } from "../../shell/api.ts";
import { standBy } from "../../shell/app-context.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { initAutoCover, scheduleAutoCovers } from "./auto-cover.ts";
import { renderThumbnail } from "./thumb-renderer.ts";

vi.mock("./thumb-renderer.ts", () => ({ renderThumbnail: vi.fn(async () => "data:image/jpeg;base64,AA==") }));

function createModel(id: string): Asset {
  return { id, name: id, tags: [], files: [{ name: id, localName: `${id}.stl`, downloaded: true }] };
}
const assets = ["a", "b", "c"].map(createModel);
/** What the server knows of each asset; the loaded list is older. */
const known: Record<string, Partial<Asset>> = { b: { cover: "new.jpg" }, c: { preview_status: "pending" } };
let isPanelOpen = false;
const onCoverDone = vi.fn(async () => {});

beforeEach(() => {
  vi.useFakeTimers();
  isPanelOpen = false;
  initAutoCover({ ...standBy, getModels: () => assets, isRpOpen: () => isPanelOpen, onCoverDone });
  vi.spyOn(apiClient, "get").mockImplementation(async <Answer>(path: string) => {
    return (known[path.split("/").at(-1)!] ?? {}) as Answer;
  });
  vi.spyOn(apiClient, "patch").mockResolvedValue({});
});
afterEach(async () => {
  await vi.advanceTimersByTimeAsync(1000); // a pass that has just begun would never end
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test("covers are made when the page is quiet, and never in the place of one that the server has or makes", async () => {
  const library = document.body.appendChild(document.createElement("main"));
  const list = library.appendChild(document.createElement("div"));
  scheduleAutoCovers(library);
  isPanelOpen = true;
  await vi.advanceTimersByTimeAsync(15_000);
  isPanelOpen = false;
  for (let scrolled = 0; scrolled < 5; scrolled++) {
    list.dispatchEvent(new Event("scroll"));
    await vi.advanceTimersByTimeAsync(1000);
  }
  expect(renderThumbnail).not.toHaveBeenCalled();

  await vi.advanceTimersByTimeAsync(10_000);
  expect(renderThumbnail).toHaveBeenCalledTimes(1);
  expect(vi.mocked(apiClient.patch).mock.calls.map(([path]) => path)).toEqual(["/api/models/a/cover"]);
  expect(onCoverDone).toHaveBeenCalledTimes(1);

  known.c = { preview_status: "failed" };
  vi.mocked(renderThumbnail).mockImplementation(async (url) => {
    if (url.includes("imported")) known.imported = { cover: "attached.png" }; // while the page draws
    return "data:image/jpeg;base64,AA==";
  });
  assets.push(createModel("imported"));
  await vi.advanceTimersByTimeAsync(20_000);
  expect(renderThumbnail).toHaveBeenCalledTimes(3);
  expect(vi.mocked(apiClient.patch).mock.calls.map(([path]) => path)).toEqual([
    "/api/models/a/cover",
    "/api/models/c/cover",
  ]);
});

test("a damaged solid costs the covers of others half a minute, and its conversion ends then", async () => {
  const solids = ["damaged", "good", "better"].map((id) => ({
    ...createModel(id),
    files: [{ name: id, localName: `${id}.igs`, downloaded: true }],
  }));
  initAutoCover({ ...standBy, getModels: () => solids });
  const given: AbortSignal[] = [];
  vi.mocked(renderThumbnail).mockImplementation((url, _extension, _size, signal) => {
    if (!url.includes("damaged")) return Promise.resolve("data:image/jpeg;base64,AA==");
    given.push(signal!);
    return new Promise(() => {});
  });
  scheduleAutoCovers(null);
  await vi.advanceTimersByTimeAsync(25_000);
  expect(apiClient.patch).not.toHaveBeenCalled();
  expect(given[0]!.aborted).toBe(false);
  await vi.advanceTimersByTimeAsync(30_000);
  expect(given[0]!.aborted).toBe(true);
  const covered = vi.mocked(apiClient.patch).mock.calls.map(([path]) => path);
  expect(covered).toEqual(["/api/models/good/cover", "/api/models/better/cover"]);

  await vi.advanceTimersByTimeAsync(200_000); // the server may have been busy otherwise, but not twice
  expect(given.map(({ aborted }) => aborted)).toEqual([true, true]);
});

test("large models are pictured one after another", async () => {
  const models = ["x", "y"].map((id) => {
    return { ...createModel(id), files: [{ name: id, localName: `${id}.stl`, downloaded: true, size: 200_000_000 }] };
  });
  initAutoCover({ ...standBy, getModels: () => models });
  const ends: ((picture: null) => void)[] = [];
  vi.mocked(renderThumbnail).mockImplementation(() => new Promise((resolve) => ends.push(resolve)));
  scheduleAutoCovers(null);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(ends).toHaveLength(1);
  ends[0]!(null);
  await vi.advanceTimersByTimeAsync(5000);
  expect(ends).toHaveLength(2);
  ends[1]!(null);
  await vi.advanceTimersByTimeAsync(5000);
});

test("the picture of a large model gives way to the viewer, and is made later", async () => {
  const giant = { ...createModel("giant"), files: [{ name: "", localName: "g.stl", downloaded: true, size: 1e9 }] };
  initAutoCover({ ...standBy, getModels: () => [giant], isRpOpen: () => isPanelOpen });
  vi.mocked(renderThumbnail).mockImplementation((_url, _extension, _size, signal) => {
    return new Promise((resolve) => signal!.addEventListener("abort", () => resolve(null)));
  });
  scheduleAutoCovers(null);
  await vi.advanceTimersByTimeAsync(60_000); // a slow computer may take so long
  vi.mocked(renderThumbnail).mockResolvedValue("data:image/jpeg;base64,AA==");
  isPanelOpen = true;
  await vi.advanceTimersByTimeAsync(30_000);
  expect(apiClient.patch).not.toHaveBeenCalled();
  isPanelOpen = false;
  await vi.advanceTimersByTimeAsync(15_000);
  expect(apiClient.patch).toHaveBeenCalledTimes(1);
});

test("a large model waits for the other tabs, and keeps no small one waiting", async () => {
  const large = {
    ...createModel("large"),
    files: [{ name: "", localName: "l.stl", downloaded: true, size: 200_000_000 }],
  };
  initAutoCover({ ...standBy, getModels: () => [large, createModel("small")] });
  let takeTurn = () => {};
  const request = (_name: string, work: () => Promise<void>) => {
    return new Promise<void>((resolve) => {
      takeTurn = () => resolve(work());
    });
  };
  vi.stubGlobal("navigator", { locks: { request } });
  vi.mocked(renderThumbnail).mockResolvedValue("data:image/jpeg;base64,AA==");
  scheduleAutoCovers(null);
  await vi.advanceTimersByTimeAsync(15_000);
  const covered = () => vi.mocked(apiClient.patch).mock.calls.map(([path]) => path);
  expect(covered()).toEqual(["/api/models/small/cover"]);
  known.large = { cover: "other-tab.jpg" };
  vi.mocked(renderThumbnail).mockClear();
  takeTurn();
  await vi.advanceTimersByTimeAsync(5000);
  expect(renderThumbnail).not.toHaveBeenCalled();
  vi.unstubAllGlobals();
});
