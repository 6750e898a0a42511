import { mkdirSync } from "node:fs";
import { dirname } from "node:path";
import type { WatchFolder } from "../../../common/desktop-records.ts";
import { isPlainRecord } from "../../../common/exact-record.ts";
import { readJsonFile, writeJsonFile } from "../../files/json-file.ts";
import type { FileState, WatchInventory } from "./watch-inventory.ts";

export interface WatchedFolder extends WatchFolder {
  /** What was there at the last import; null before the first one. */
  snapshot: WatchInventory | null;
  rootPath: string;
}

export function toPublicWatchFolder({ snapshot, rootPath, ...folder }: WatchedFolder): WatchFolder {
  return folder;
}

/** None without a file, and null when it can't be read: it may still hold some. */
export function readWatchedFolders(statePath: string): WatchedFolder[] | null {
  try {
    const state = readJsonFile(statePath);
    const folders = isPlainRecord(state) && Array.isArray(state.folders) ? state.folders : [];
    return folders.filter((folder) => isPlainRecord(folder) && folder.id && folder.rootPath).map(fromStored);
  } catch (error) {
    console.warn("[watch-folders] The list could not be read:", (error as Error).message);
    return null;
  }
}

export function writeWatchedFolders(statePath: string, folders: readonly WatchedFolder[]): void {
  mkdirSync(dirname(statePath), { recursive: true });
  writeJsonFile(statePath, { version: 1, folders: folders.map(toStored) });
}

/** What went on when the program ended is over; only a pause outlives it. */
function fromStored(stored: Partial<WatchedFolder> & { id: string; rootPath: string }): WatchedFolder {
  const paused = Boolean(stored.paused);
  return {
    id: stored.id,
    displayName: stored.displayName || "Watched folder",
    collectionId: stored.collectionId ?? null,
    paused,
    status: restingStatus({ paused }),
    lastRunId: stored.lastRunId ?? null,
    lastImportedAt: stored.lastImportedAt ?? null,
    lastError: stored.lastError ?? null,
    snapshot: isPlainRecord(stored.snapshot)
      ? new Map(Object.entries(stored.snapshot as unknown as Record<string, FileState>))
      : null,
    createdAt: stored.createdAt ?? new Date().toISOString(),
    rootPath: stored.rootPath,
  };
}

/** Of a folder with which nothing goes on. */
export function restingStatus({ paused }: { paused: boolean }): "paused" | "watching" {
  return paused ? "paused" : "watching";
}

function toStored(folder: WatchedFolder) {
  return { ...folder, snapshot: folder.snapshot && Object.fromEntries(folder.snapshot) };
}
