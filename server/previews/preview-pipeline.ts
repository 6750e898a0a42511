import { writeFile } from "node:fs/promises";
import { basename, extname, join } from "node:path";
import type { Database } from "better-sqlite3";
import { oneAtATime } from "../../common/one-at-a-time.ts";
import { IS_KEPT } from "../db/asset-record.ts";
import { prepared } from "../db/prepared.ts";
import { removeWhenFree, renameWhenFreeSync, untilFree, untilReadable } from "../files/held-files.ts";
import { temporaryPath } from "../files/temporary-file.ts";
import { type CoverSource, IMAGE_EXTS } from "./cover-sources.ts";
import { findCoverInThread } from "./cover-thread.ts";
import { findOffscreenPainter } from "./raster.ts";
import { runProgram } from "./run-program.ts";

/** One way to a picture of a file. */
export interface IPreviewAdapter {
  name: string;
  /** Whether it takes files of this name, which comes in lower case. */
  canHandle(fileName: string): boolean;
  /** The bytes of an image; nothing or a failure when the file gives none. */
  extract(filePath: string): Promise<Uint8Array | null | undefined> | Uint8Array | null | undefined;
}

interface PreviewPipelineRequest {
  filePath: string;
  coversDir: string;
  modelId: string;
  db?: Database;
  generateHover?: boolean;
  /** Whether the file decides what the asset shows. Asked when the picture is there. */
  isMainFile?: () => boolean;
}

const VIDEO_EXTS = [".mp4", ".mov", ".avi", ".webm", ".mkv"];
const AUDIO_EXTS = [".mp3", ".wav", ".ogg", ".flac", ".aac", ".m4a"];
const STL_3D_EXTS = [".stl", ".obj", ".ply"];

/** How the names of the covers end that are made here. */
const MADE_HERE = ["_preview.png", "_preview.webp"];

const hasExtension = (...extensions: string[]) => {
  return (fileName: string) => extensions.includes(extname(fileName));
};
/** What macOS keeps beside a file has the file's name behind such a beginning. */
const isImageName = (fileName: string) => hasExtension(...IMAGE_EXTS)(fileName) && !fileName.startsWith("._");
/** The thread can't tell whether it runs in the desktop process, so that is found out here. */
const canDraw = (fileName: string) => hasExtension(...STL_3D_EXTS)(fileName) && findOffscreenPainter() !== null;

/** In the order of registration, so the last one is asked first. */
const BUILT_IN: readonly [CoverSource, IPreviewAdapter["canHandle"]][] = [
  ["3mf", hasExtension(".3mf")],
  ["image", isImageName],
  ["zip", hasExtension(".zip")],
  ["pdf", hasExtension(".pdf")],
  ["ffmpeg-video", hasExtension(...VIDEO_EXTS)],
  ["ffmpeg-audio", hasExtension(...AUDIO_EXTS)],
  ["3d-headless", canDraw],
  ["psd", hasExtension(".psd")],
  ["exr", hasExtension(".exr")],
  ["sharp", isImageName],
];

const adapters: IPreviewAdapter[] = [];
for (const [name, canHandle] of BUILT_IN) {
  registerPreviewAdapter({ name, canHandle, extract: (filePath) => findCoverInThread(name, filePath) });
}

/** Whether a cover was made by `runPreviewPipeline`, which can make it again. */
export function isMadeHere(modelId: string, cover: string | null): boolean {
  return MADE_HERE.some((ending) => cover === modelId + ending);
}

/** Has the adapter asked before all others. */
export function registerPreviewAdapter(adapter: IPreviewAdapter): void {
  if (typeof adapter?.canHandle !== "function" || typeof adapter.extract !== "function") {
    throw new Error("IPreviewAdapter requires canHandle() and extract()");
  }
  adapters.unshift(adapter);
  console.log(`[PreviewPipeline] Registered adapter: ${adapter.name}`);
}

/** The picture of a file, as the first adapter finds one. */
export async function extractPreview(filePath: string): Promise<Uint8Array | null> {
  const fileName = basename(filePath).toLowerCase();
  await untilReadable(filePath);
  for (const adapter of adapters) {
    try {
      const picture = adapter.canHandle(fileName) && (await adapter.extract(filePath));
      if (picture && picture.length > 0) return picture;
    } catch {
      // The next one may do better.
    }
  }
  return null;
}

/**
 * Stores the picture of a file as its asset's cover, unless there is one: of those, only one that was made here gives way,
 * and only to a picture of the main file. Answers the picture's name, null without any.
 */
export async function runPreviewPipeline(request: PreviewPipelineRequest): Promise<string | null> {
  const { filePath, coversDir, modelId, db, generateHover = false, isMainFile = () => true } = request;
  const picture = await extractPreview(filePath);
  if (!picture) return null;
  const unfinished = temporaryPath(coversDir);
  try {
    // Without the flush, a power failure could leave an empty cover, which nobody would make again.
    await writeFile(unfinished, picture, { flag: "wx", flush: true });
    await untilFree(unfinished);
    const coverFile = `${modelId}_preview.${isWebp(picture) ? "webp" : "png"}`;
    // Nothing waits from here on: the asset that is found now also gets the picture.
    const former = db ? findCover(db, modelId) : null;
    if (former === undefined) return null;
    const wasMadeHere = former !== null && isMadeHere(modelId, former);
    if (wasMadeHere && !isMainFile()) return null;
    renameWhenFreeSync(unfinished, join(coversDir, coverFile));
    if (db && (!former || wasMadeHere)) setCover(db, modelId, coverFile);
    // The clip of a video would play over the picture of another file.
    const outdated = wasMadeHere ? [former, clipOf(modelId)].filter((name) => name !== coverFile) : [];
    for (const name of outdated) removeWhenFree(join(coversDir, name));
    if (generateHover && VIDEO_EXTS.includes(extname(filePath).toLowerCase())) {
      const isWanted = () => !db || findCover(db, modelId) === coverFile;
      setImmediate(() => generateHoverPreview(filePath, coversDir, modelId, isWanted));
    }
    return coverFile;
  } catch {
    return null;
  } finally {
    removeWhenFree(unfinished);
  }
}

function isWebp(picture: Uint8Array): boolean {
  return picture[0] === 0x52 && picture[1] === 0x49; // "RI" of "RIFF"
}

/** Undefined for an asset that is gone, or about to go. */
function findCover(db: Database, modelId: string): string | null | undefined {
  return prepared<[string], string | null>(db, `SELECT cover FROM models WHERE id = ? AND ${IS_KEPT}`)
    .pluck()
    .get(modelId);
}

function setCover(db: Database, modelId: string, coverFile: string): void {
  prepared(db, "UPDATE models SET cover = ?, version = version + 1 WHERE id = ?").run(coverFile, modelId);
}

const clipsInTurn = oneAtATime();

/**
 * Makes the clip that the page plays over a video's cover, and finds by the cover's name. It takes seconds: whether it is
 * still wanted is asked when it is there.
 */
export function generateHoverPreview(
  filePath: string,
  coversDir: string,
  modelId: string,
  isWanted = () => true,
): Promise<string | null> {
  const input = ["-y", "-ss", "10", "-t", "3", "-i", filePath, "-vf", "scale=320:-2,fps=12"];
  const output = ["-loop", "0", "-compression_level", "6", "-f", "webp"];
  return clipsInTurn(async () => {
    const unfinished = temporaryPath(coversDir); // a part of a clip doesn't play
    try {
      await runProgram("ffmpeg", [...input, ...output, unfinished], { timeoutMs: 30_000, maxBytes: 1024 * 1024 });
      await untilFree(unfinished);
      if (!isWanted()) return null;
      renameWhenFreeSync(unfinished, join(coversDir, clipOf(modelId)));
      return clipOf(modelId);
    } catch {
      return null; // a cover does without
    } finally {
      removeWhenFree(unfinished);
    }
  });
}

function clipOf(modelId: string): string {
  return `${modelId}_hover.webp`;
}
