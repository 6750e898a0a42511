import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { fnv1aHex } from "../../../common/text-hash.ts";
import { longestRenderMs } from "../../preview/covers/large-model.ts";
import { renderThumbnail } from "../../preview/covers/thumb-renderer.ts";
import { apiClient } from "../../shell/api.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { errorMessage } from "../../shell/display-values.ts";
import { el } from "../../shell/element.ts";
import { fileDisplayName, fileExtension, fileKey, filePreviewUrl } from "../asset-files.ts";
import { sortIntoLanes } from "./thumbnail-lanes.ts";

const LONGEST_RENDER_MS = 60_000;
const MAX_WAIT_FOR_IDLE_MS = 4000;
/** For browsers that don't say when they are idle. */
const PAUSE_MS = 1500;

/** Files whose thumbnail exists, and those that can't have one. */
const fileThumbnailsDone = new Set<string>();
let queue = new AbortController();

/** The server keeps a file's thumbnail under this name. */
export function fileThumbnailUrl(assetId: string, key: string): string {
  return `/covers/${assetId}_ft_${fnv1aHex(`${assetId}::${key}`)}.jpg`;
}

/** Draws and saves the thumbnails that don't exist yet; what was queued before is given up. */
export async function queueFileThumbnails(
  asset: Asset,
  files: readonly AssetFileEntry[],
  onDrawn: (key: string, picture: string) => void,
): Promise<void> {
  cancelFileThumbnails();
  const { signal } = queue;
  const draw = (file: AssetFileEntry) => renderFileThumbnail(asset, file, signal, onDrawn);
  const { local, entries, large } = sortIntoLanes(files);
  await Promise.all([work(local), work(local), work(entries)]);
  for (const file of large) {
    await nextIdlePeriod();
    if (signal.aborted) return;
    await draw(file);
  }

  async function work(lane: AssetFileEntry[]): Promise<void> {
    while (lane.length > 0 && !signal.aborted) await draw(lane.shift()!);
  }
}

/** What is still being drawn then is neither saved nor shown. */
export function cancelFileThumbnails(): void {
  queue.abort();
  queue = new AbortController();
}

async function renderFileThumbnail(
  asset: Asset,
  file: AssetFileEntry,
  signal: AbortSignal,
  onDrawn: (key: string, picture: string) => void,
): Promise<void> {
  const key = fileKey(file);
  const doneKey = `${asset.id}::${key}`;
  if (fileThumbnailsDone.has(doneKey)) return;
  if (await isPicture(fileThumbnailUrl(asset.id, key))) {
    fileThumbnailsDone.add(doneKey);
    return;
  }
  if (signal.aborted) return;
  const picture = await drawInTime(asset, file, signal);
  if (signal.aborted) return;
  if (picture && !(await save(asset, file, picture))) return; // the next time may be luckier
  fileThumbnailsDone.add(doneKey);
  if (picture && !signal.aborted) onDrawn(key, picture);
}

async function drawInTime(asset: Asset, file: AssetFileEntry, signal: AbortSignal): Promise<string | null> {
  const limitMs = longestRenderMs(Number(file.size) || 0, LONGEST_RENDER_MS);
  const limit = AbortSignal.any([signal, AbortSignal.timeout(limitMs)]);
  const limitReached = new Promise<null>((resolve) => limit.addEventListener("abort", () => resolve(null)));
  const drawing = renderThumbnail(filePreviewUrl(asset, file)!, fileExtension(file), undefined, limit);
  try {
    return await Promise.race([drawing, limitReached]);
  } catch (error) {
    console.warn("[Mod3dThumb] render failed:", fileDisplayName(file), errorMessage(error));
    return null;
  }
}

async function save({ id }: Asset, file: AssetFileEntry, coverDataUrl: string): Promise<boolean> {
  try {
    await apiClient.patch(`/api/models/${encodeURIComponent(id)}/file-thumbnail`, {
      fileKey: fileKey(file),
      coverDataUrl,
    });
    return true;
  } catch (error) {
    console.warn("[Mod3dThumb] save failed:", fileDisplayName(file), errorMessage(error));
    return false;
  }
}

async function isPicture(url: string): Promise<boolean> {
  const picture = el("img", { src: url });
  return picture.decode().then(
    () => true,
    () => false,
  );
}

function nextIdlePeriod(): Promise<unknown> {
  const whenIdle = window.requestIdleCallback ?? ((go: () => void) => setTimeout(go, PAUSE_MS));
  return new Promise((resolve) => whenIdle(resolve, { timeout: MAX_WAIT_FOR_IDLE_MS }));
}
