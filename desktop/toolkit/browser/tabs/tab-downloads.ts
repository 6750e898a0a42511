import { EventEmitter } from "node:events";
import { existsSync } from "node:fs";
import { copyFile, mkdir, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { freeNameWithNumber } from "../../../../server/files/free-name.ts";
import { removeWhenFree, renameWhenFree, whenScanned } from "../../../../server/files/held-files.ts";
import { shortenName } from "../../../../server/files/short-name.ts";
import type { Download, TabView } from "../../platform.ts";
import { type DevToolsSession, tell } from "../devtools.ts";
import { userDownloadsFolder } from "./user-downloads-folder.ts";

export interface TabDownloads {
  /** The id of a frame tells whose download it is: many sites begin them in a hidden one. */
  addFrame(frameId: string, tab: TabView): void;
  forgetFrame(frameId: string): void;
  forgetTab(tab: TabView): void;
}

interface RunningDownload {
  events: EventEmitter;
  target: string | null;
  suggestedName: string;
  isCancelled: boolean;
}

const LONGEST_NAME = { maxLength: 200, maxBytes: 200 };

/** Has every download of the tabs' browser brought into one folder, and moves what has come whole to its place. */
export function followDownloads(folder: string) {
  /** By the ids of their frames. */
  const tabs = new Map<string, TabView>();
  const running = new Map<string, RunningDownload>();
  const announcements = new EventEmitter();
  return {
    addFrame: (frameId: string, tab: TabView) => void tabs.set(frameId, tab),
    forgetFrame: (frameId: string) => void tabs.delete(frameId),
    forgetTab,
    follow,
    breakOff,
    onDownload,
  };

  function forgetTab(tab: TabView): void {
    for (const [frameId, owner] of tabs) if (owner === tab) tabs.delete(frameId);
  }

  function onDownload(callback: (download: Download) => void): () => void {
    announcements.on("download", callback);
    return () => announcements.off("download", callback);
  }

  /** To be called when the browser is lost: it can't tell any more that its downloads have ended. */
  function breakOff(): void {
    for (const [guid, download] of running) void end(download, join(folder, guid), false);
    running.clear();
  }

  /** To be called with each browser that starts. What the last one has left there can't be resumed. */
  async function follow(browser: DevToolsSession): Promise<void> {
    await rm(folder, { recursive: true, force: true });
    await mkdir(folder, { recursive: true });
    browser.on("Browser.downloadWillBegin", ({ guid, frameId, url, suggestedFilename }) => {
      const download: RunningDownload = {
        events: new EventEmitter(),
        target: null,
        suggestedName: suggestedFilename,
        isCancelled: false,
      };
      running.set(guid, download);
      const announced: Download = {
        url,
        suggestedName: suggestedFilename,
        tab: tabs.get(frameId) ?? null,
        saveTo: (path) => {
          download.target = path;
        },
        cancel: () => {
          download.isCancelled = true;
          tell(browser, "Browser.cancelDownload", { guid });
        },
        onProgress: (callback) => void download.events.on("progress", callback),
        onEnd: (callback) => void download.events.once("end", callback),
      };
      announcements.emit("download", announced);
    });
    browser.on("Browser.downloadProgress", ({ guid, state, receivedBytes, totalBytes }) => {
      const download = running.get(guid);
      if (state === "inProgress") download?.events.emit("progress", receivedBytes, totalBytes);
      else if (running.delete(guid)) void end(download!, join(folder, guid), state === "completed");
    });
    await browser.send("Browser.setDownloadBehavior", {
      behavior: "allowAndName",
      downloadPath: folder,
      eventsEnabled: true,
    });
  }
}

async function end(download: RunningDownload, file: string, isWhole: boolean): Promise<void> {
  const { events, suggestedName, isCancelled } = download;
  if (!isWhole) {
    await rm(file, { force: true });
    events.emit("end", isCancelled ? "cancelled" : "interrupted");
    return;
  }
  try {
    await move(file, download.target ?? freePlace(suggestedName));
    events.emit("end", "completed");
  } catch (error) {
    console.error(`[Browser] ${(error as Error).message}`);
    await rm(file, { force: true }).catch(() => {}); // the disk may be full
    events.emit("end", "interrupted");
  }
}

function freePlace(suggestedName: string): string {
  const folder = userDownloadsFolder();
  const name = shortenName(basename(suggestedName) || "download", LONGEST_NAME);
  return join(
    folder,
    freeNameWithNumber(name, (candidate) => existsSync(join(folder, candidate))),
  );
}

async function move(file: string, target: string): Promise<void> {
  await mkdir(dirname(target), { recursive: true });
  // The place was chosen when the download began: an asset may have got a file of that name since.
  if (existsSync(target)) throw new Error("A download's place was taken meanwhile.");
  try {
    await renameWhenFree(file, target);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EXDEV") throw error;
    await copyToOtherDisk(file, target);
    removeWhenFree(file);
  }
}

async function copyToOtherDisk(file: string, target: string): Promise<void> {
  const partPath = `${target}.part`;
  try {
    await whenScanned(() => copyFile(file, partPath));
    await renameWhenFree(partPath, target);
  } catch (error) {
    await rm(partPath, { force: true });
    throw error;
  }
}
