import type { PreviewKind } from "../../../common/format-capabilities.ts";
import { oneAtATime } from "../../../common/one-at-a-time.ts";
import { apiClient } from "../../shell/api.ts";
import { type AppContext, standBy } from "../../shell/app-context.ts";
import { formatRegistry } from "../../shell/assets/format-registry.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { delay } from "../../shell/delay.ts";
import { el } from "../../shell/element.ts";
import { previewUrlExtension } from "../preview-address.ts";
import { needsPageCover } from "./cover-need.ts";
import { autoCoverSize, type CoverSource, pickCoverSource } from "./cover-source.ts";
import { drawInSquare } from "./picture-in-square.ts";
import { renderThumbnail } from "./thumb-renderer.ts";

const WORKERS = 4;
/** Such a file takes nearly four times its size in memory. */
const LARGE_BYTES = 100 * 1024 * 1024;
const LOOK_EVERY_MS = 10_000;
const PATIENCE_MS = 2000;
const LONGEST_RENDER_MS = 30_000;
const LONGEST_WAIT_FOR_IDLE_MS = 5000;

/** The server converts one such file after the other: asked for together, good ones would wait for damaged ones in vain. */
const CONVERTED_BY_SERVER: readonly unknown[] = ["backend_cad", "vector"] satisfies PreviewKind[];
const inTurn = oneAtATime();

let app: Pick<AppContext, "getModels" | "isRpOpen" | "onCoverDone"> = standBy;
let isRunning = false;
let isPaused = false;
/** One that has given no picture won't give a better one until the next start. */
const triedIds = new Set<string>();
/** Those that the server hadn't converted in time. */
const lateIds = new Set<string>();

export function initAutoCover(given: typeof app): void {
  app = given;
}

/** Has covers made from a while after the start on, also for what is imported later; never while the user scrolls. */
export function scheduleAutoCovers(library: HTMLElement | null): void {
  let resuming: ReturnType<typeof setTimeout> | undefined;
  const pause = () => {
    isPaused = true;
    clearTimeout(resuming);
    resuming = setTimeout(() => (isPaused = false), PATIENCE_MS);
  };
  // What scrolls lies inside of it, and such events don't rise by themselves.
  library?.addEventListener("scroll", pause, { passive: true, capture: true });
  setInterval(() => void runAutoCoverPass(), LOOK_EVERY_MS);
}

/** Makes covers for the loaded assets that have none, a few at a time and only when the page has nothing else to do. */
async function runAutoCoverPass(): Promise<void> {
  if (isRunning) return;
  isRunning = true;
  const waiting = app.getModels().filter((asset) => !asset.cover && !triedIds.has(asset.id) && pickCoverSource(asset));
  const work = async () => {
    for (let asset = waiting.shift(); asset; asset = waiting.shift()) await coverOneAsset(asset);
  };
  await Promise.allSettled(Array.from({ length: Math.min(WORKERS, waiting.length) }, work));
  isRunning = false;
}

async function coverOneAsset(asset: Asset): Promise<void> {
  while (isPaused || app.isRpOpen()) await delay(PATIENCE_MS);
  const source = pickCoverSource(asset);
  if (!source) return;
  await waitForIdle();
  if (!(await needsPageCover(asset.id).catch(() => false))) return;
  triedIds.add(asset.id);
  if (await makeCover(asset.id, source)) await app.onCoverDone();
  else await delay(PATIENCE_MS);
}

function makeCover(assetId: string, { type, url, sizeBytes }: CoverSource): Promise<boolean> {
  if (type === "img-local" || type === "img-zip") return coverFromImage(assetId, url);
  const extension = previewUrlExtension(url);
  const make = () => saveGeneratedCover(assetId, url, extension);
  return isConvertedByServer(extension) || sizeBytes > LARGE_BYTES ? inTurn(make) : make();
}

function isConvertedByServer(extension: string): boolean {
  return CONVERTED_BY_SERVER.includes(formatRegistry.get(extension)?.thumbnail);
}

function coverFromImage(assetId: string, url: string): Promise<boolean> {
  return saveCover(assetId, async () => {
    const image = el("img", { src: url });
    await image.decode();
    return drawInSquare(image, autoCoverSize, { background: "#12141c", quality: 0.85 });
  });
}

async function saveGeneratedCover(assetId: string, url: string, extension: string): Promise<boolean> {
  const tooLate = new AbortController();
  const timeUp = delay(LONGEST_RENDER_MS).then(() => "late" as const);
  const save = saveCover(assetId, () => renderThumbnail(url, extension, autoCoverSize, tooLate.signal));
  const outcome = await Promise.race([save, timeUp]);
  if (outcome !== "late") return outcome;
  tooLate.abort(); // else the server goes on converting the file while others wait
  // It may have been busy with another file, or with its own start: each gets a second try.
  if (isConvertedByServer(extension) && !lateIds.has(assetId)) triedIds.delete(assetId);
  lateIds.add(assetId);
  return false;
}

/** False when there is no picture, when it can't be saved, or when the asset has got a cover in the meantime. */
async function saveCover(assetId: string, picture: () => Promise<string | null>): Promise<boolean> {
  try {
    const coverDataUrl = await picture();
    if (!coverDataUrl) return false;
    if (!(await needsPageCover(assetId))) return false;
    await apiClient.patch(`/api/models/${assetId}/cover`, { coverDataUrl });
    return true;
  } catch {
    return false;
  }
}

function waitForIdle(): Promise<unknown> {
  if (!("requestIdleCallback" in window)) return delay(100);
  return new Promise((resolve) => requestIdleCallback(resolve, { timeout: LONGEST_WAIT_FOR_IDLE_MS }));
}
