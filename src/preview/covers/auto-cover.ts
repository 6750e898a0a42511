import type { PreviewKind } from "../../../common/format-capabilities.ts";
import { apiClient } from "../../shell/api.ts";
import { type AppContext, standBy } from "../../shell/app-context.ts";
import { formatRegistry } from "../../shell/assets/format-registry.ts";
import { delay } from "../../shell/delay.ts";
import { el } from "../../shell/element.ts";
import { previewUrlExtension } from "../preview-address.ts";
import { needsPageCover } from "./cover-need.ts";
import { autoCoverSize, type CoverSource, pickCoverSource } from "./cover-source.ts";
import { LARGE_MODEL_BYTES, longestRenderMs } from "./large-model.ts";
import { drawInSquare } from "./picture-in-square.ts";
import { renderThumbnail } from "./thumb-renderer.ts";

const WORKERS = 4;
const LOOK_EVERY_MS = 10_000;
const PATIENCE_MS = 2000;
const LONGEST_RENDER_MS = 30_000;
const LONGEST_WAIT_FOR_IDLE_MS = 5000;

/** The server converts one such file after the other: asked for together, good ones would wait for damaged ones in vain. */
const CONVERTED_BY_SERVER: readonly unknown[] = ["backend_cad", "vector"] satisfies PreviewKind[];

let app: Pick<AppContext, "getModels" | "isRpOpen" | "onCoverDone"> = standBy;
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
  const runPass = createPass(WORKERS, (source) => !isCostly(source), atOnce);
  const runCostlyPass = createPass(1, isCostly, inTurnOfAllTabs);
  setInterval(() => {
    void runPass();
    void runCostlyPass();
  }, LOOK_EVERY_MS);
}

interface WaitingAsset {
  assetId: string;
  source: CoverSource;
}

type InTurn = (work: () => Promise<void>) => Promise<void>;

/** Answers a function that makes covers for the loaded assets that have none, from those sources that the pass takes. */
function createPass(workers: number, takes: (source: CoverSource) => boolean, inTurn: InTurn): () => Promise<void> {
  let isRunning = false;
  return async () => {
    if (isRunning) return;
    isRunning = true;
    const waiting = app.getModels().flatMap((asset) => {
      const source = asset.cover || triedIds.has(asset.id) ? null : pickCoverSource(asset);
      return source && takes(source) ? [{ assetId: asset.id, source }] : [];
    });
    const work = async () => {
      for (let next = waiting.shift(); next; next = waiting.shift()) await coverOneAsset(next, inTurn);
    };
    await Promise.allSettled(Array.from({ length: workers }, work));
    isRunning = false;
  };
}

/** Only when the page has nothing else to do. */
async function coverOneAsset({ assetId, source }: WaitingAsset, inTurn: InTurn): Promise<void> {
  while (isPaused || app.isRpOpen()) await delay(PATIENCE_MS);
  await waitForIdle();
  await inTurn(async () => {
    if (!(await needsPageCover(assetId).catch(() => false))) return;
    triedIds.add(assetId);
    if (await makeCover(assetId, source)) await app.onCoverDone();
    else await delay(PATIENCE_MS);
  });
}

function atOnce(work: () => Promise<void>): Promise<void> {
  return work();
}

/** Else each tab would load the same large model. Browsers let tabs agree only on the library's own computer. */
function inTurnOfAllTabs(work: () => Promise<void>): Promise<void> {
  return navigator.locks?.request("costly-cover", work) ?? work();
}

/** What takes much memory, or much of the server's time. */
function isCostly({ type, url, sizeBytes }: CoverSource): boolean {
  const isModel = type === "3d-local" || type === "3d-zip";
  return isModel && (sizeBytes > LARGE_MODEL_BYTES || isConvertedByServer(previewUrlExtension(url)));
}

function makeCover(assetId: string, { type, url, sizeBytes }: CoverSource): Promise<boolean> {
  const isImage = type === "img-local" || type === "img-zip";
  return isImage ? coverFromImage(assetId, url) : saveGeneratedCover(assetId, url, sizeBytes);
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

async function saveGeneratedCover(assetId: string, url: string, sizeBytes: number): Promise<boolean> {
  const extension = previewUrlExtension(url);
  const tooLate = new AbortController();
  const lookForViewer = setInterval(() => {
    if (!app.isRpOpen() || sizeBytes <= LARGE_MODEL_BYTES) return;
    triedIds.delete(assetId);
    tooLate.abort(); // the viewer needs the memory, and may be reading the same model
  }, PATIENCE_MS);
  const timeUp = delay(longestRenderMs(sizeBytes, LONGEST_RENDER_MS)).then(() => "late" as const);
  const save = saveCover(assetId, () => renderThumbnail(url, extension, autoCoverSize, tooLate.signal));
  const outcome = await Promise.race([save, timeUp]);
  clearInterval(lookForViewer);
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
