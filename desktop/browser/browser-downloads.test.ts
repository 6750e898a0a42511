import { existsSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { removeUnfinishedAssets } from "../../server/assets/unfinished-assets.ts";
import { browserDownloadFilename } from "../../server/imports/download/download-names.ts";
import { openTestDesktop } from "../../testing/desktop.ts";
import { openTestLibrary } from "../../testing/library.ts";
import type { Download, TabBrowser, TabView } from "../toolkit/platform.ts";
import { setupBrowserDownloads } from "./browser-downloads.ts";

type Values = Partial<Pick<Download, "url" | "suggestedName">> & { page?: object };

/** The desktop with a server that answers as the test says, and downloads that go as it wants. */
async function openDesktop() {
  const server = vi.fn(
    async (..._request: unknown[]): Promise<unknown> => ({ success: true, id: "a1", reused: false }),
  );
  const { context, record, call, folders } = await openTestDesktop({ localApiJson: server as never });
  let begin: (download: Download) => void = () => {};
  const onDownload: TabBrowser["onDownload"] = (callback) => {
    begin = callback;
    return () => {};
  };
  setupBrowserDownloads(context, { onDownload } as TabBrowser);
  const told = () => record.sent.map(({ channel, data }): Record<string, unknown> => Object.assign({ channel }, data));
  return { server, folders, told, download, ask: (id: unknown) => call("retry-download-import", id) };

  function download(suggestedName: string, { url = "https://models.example/get/1", page = {} }: Values = {}) {
    let path: string | null = null;
    let progress: (received: number, total: number) => void = () => {};
    let finish: (end: "completed" | "cancelled" | "interrupted") => void = () => {};
    begin({
      url,
      suggestedName,
      tab: { read: async () => page } as unknown as TabView,
      saveTo: (given) => {
        path = given;
      },
      cancel: () => {},
      onProgress: (callback) => {
        progress = callback;
      },
      onEnd: (callback) => {
        finish = callback;
      },
    });
    return {
      get path() {
        return path;
      },
      progress: (received: number, total: number) => progress(received, total),
      break: (end: "cancelled" | "interrupted") => finish(end),
      complete: () => {
        writeFileSync(path!, "content");
        finish("completed");
      },
    };
  }
}

test("a model is saved, handed over with what its page says, and announced when it is there", async () => {
  const { server, folders, told, download } = await openDesktop();
  const page = {
    title: "  Star\n",
    coverUrl: "https://models.example/star.png",
    address: "https://models.example/1?a=b",
  };
  const star = download("../cookie_cutter*star.STL", { page, url: "blob:https://models.example/9" });
  expect(star.path).toBe(join(folders.downloads, "cookie_cutter_star.STL"));
  star.progress(1, 3);
  star.progress(1, 0);
  star.complete();
  await vi.waitFor(() => expect(told().at(-1)?.status).toBe("imported"));
  const payload = {
    filename: "cookie_cutter_star.STL",
    sourceUrl: "https://models.example/1",
    pageTitle: "Star",
    coverUrl: page.coverUrl,
  };
  expect(server.mock.calls).toEqual([["POST", "/api/import-from-download", payload, { timeoutMs: 0 }]]);
  expect(told().map(({ channel, status, pct }) => [channel, status, pct])).toEqual([
    ["dl-progress", "downloading", 33],
    ["dl-progress", "downloading", -1],
    ["dl-progress", "importing", 100],
    ["file-downloaded", undefined, undefined],
    ["dl-progress", "imported", 100],
  ]);
  expect(told()[3]).toMatchObject({
    id: "a1",
    reused: false,
    inboxStatus: "active",
    filename: "cookie_cutter_star.STL",
  });
  expect(JSON.stringify(told())).not.toContain("models.example");
});

test("names never meet, and find their files again, however long they are", async () => {
  const { server, folders, download } = await openDesktop();
  writeFileSync(join(folders.downloads, "Model.STL"), "there");
  const long = `${"模型".repeat(200)}.stl`;
  const downloads = ["Model.STL", "MODEL.STL", long, long, "notes.pdf", "part.tar.gz"].map((name) => download(name));
  const paths = downloads.map(({ path }) => path);
  expect(paths.slice(0, 2)).toEqual(["Model_1.stl", "MODEL_2.stl"].map((name) => join(folders.downloads, name)));
  expect(paths.slice(4)).toEqual([null, null]); // those are the user's own
  for (const one of downloads.slice(0, 4)) one.complete();
  await vi.waitFor(() => expect(server).toHaveBeenCalledTimes(4));
  for (const [, , payload] of server.mock.calls) {
    const { filename } = payload as { filename: string };
    expect(existsSync(join(folders.downloads, browserDownloadFilename(filename)))).toBe(true);
  }
});

test("nothing is saved in the place of a storage folder whose disk has gone", async () => {
  const { folders, told, download } = await openDesktop();
  rmSync(folders.downloads, { recursive: true });
  expect(download("a.stl").path).toBeNull();
  expect(told()).toMatchObject([{ channel: "file-download-failed", reason: "storage_disk_gone" }]);
});

test("what was cancelled or cut off is told once, and leaves no note", async () => {
  const { server, folders, told, download } = await openDesktop();
  download("a.stl").break("cancelled");
  download("b.stl").break("interrupted");
  await vi.waitFor(() => expect(told()).toHaveLength(4));
  expect(told().map(({ status, reason, retryable }) => status ?? [reason, retryable])).toEqual([
    "cancelled",
    ["download_cancelled", false],
    "failed",
    ["download_interrupted", false],
  ]);
  expect(server).not.toHaveBeenCalled();
  expect(readdirSync(join(folders.downloads, ".unfinished"))).toEqual([]);
});

test("when the program ends before the asset is there, the next start removes the file", async () => {
  const { server, folders, download } = await openDesktop();
  server.mockReturnValue(new Promise(() => {}));
  const one = download("a.stl");
  one.complete();
  await vi.waitFor(() => expect(server).toHaveBeenCalled());
  expect(existsSync(one.path!)).toBe(true);
  removeUnfinishedAssets({ db: openTestLibrary(), DIRS: folders });
  expect(existsSync(one.path!)).toBe(false);
});

test("a failed import can be tried again for ten minutes, while its file is there", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const { server, told, download, ask } = await openDesktop();
  const failure = { success: false, code: "browser_import_failed", retryable: true };
  const failed = async () => {
    server.mockResolvedValueOnce({ success: "yes" });
    const one = download("a.stl");
    one.complete();
    await vi.waitFor(() => expect(told().at(-1)).toMatchObject({ reason: "browser_import_failed", retryable: true }));
    return { ...one, id: told().at(-1)!.downloadId, path: one.path! };
  };
  const first = await failed();
  server.mockRejectedValueOnce(new Error("no answer"));
  expect(await ask(first.id)).toEqual(failure);
  expect(await ask(first.id)).toEqual({ success: true, id: "a1", reused: false });
  expect(await ask(first.id)).toEqual({ success: false, code: "BROWSER_IMPORT_RETRY_EXPIRED" });

  const second = await failed();
  rmSync(second.path);
  expect(await ask(second.id)).toEqual({ success: false, code: "BROWSER_DOWNLOAD_FILE_MISSING" });
  const third = await failed();
  vi.advanceTimersByTime(10 * 60_000);
  expect(await ask(third.id)).toEqual({ success: false, code: "BROWSER_IMPORT_RETRY_EXPIRED" });
  vi.useRealTimers();
});
