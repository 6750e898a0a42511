import { EventEmitter } from "node:events";
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { createTestFolder } from "../../../../testing/folders.ts";
import type { DevToolsSession } from "../devtools.ts";
import { followDownloads } from "./tab-downloads.ts";

/** A download that has begun, and a browser that says what the test wants. */
async function beginDownload() {
  const folder = createTestFolder();
  const incoming = join(folder, "incoming");
  const target = join(folder, "part.stl");
  const ended = vi.fn();
  const downloads = followDownloads(incoming);
  downloads.onDownload((download) => {
    download.saveTo(target);
    download.onEnd(ended);
  });
  const browser = Object.assign(new EventEmitter(), { send: async () => ({}) });
  await downloads.follow(browser as unknown as DevToolsSession);
  browser.emit("Browser.downloadWillBegin", { guid: "1", frameId: "f", url: "", suggestedFilename: "part.stl" });
  writeFileSync(join(incoming, "1"), "downloaded");
  return { downloads, browser, incoming, target, ended };
}

test("a file that has come to a download's place meanwhile is not replaced", async () => {
  const { browser, incoming, target, ended } = await beginDownload();
  writeFileSync(target, "an asset's");
  browser.emit("Browser.downloadProgress", { guid: "1", state: "completed" });
  await vi.waitFor(() => expect(ended.mock.calls).toEqual([["interrupted"]]));
  expect(readFileSync(target, "utf8")).toBe("an asset's");
  expect(readdirSync(incoming)).toEqual([]);
});

test("a download ends with its browser", async () => {
  const { downloads, incoming, ended } = await beginDownload();
  downloads.breakOff();
  await vi.waitFor(() => expect(ended.mock.calls).toEqual([["interrupted"]]));
  expect(readdirSync(incoming)).toEqual([]);
});
