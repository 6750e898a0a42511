import { createWriteStream } from "node:fs";
import { open, stat, utimes } from "node:fs/promises";
import { basename } from "node:path";
import { pipeline } from "node:stream/promises";
import { setTimeout as wait } from "node:timers/promises";
import { createFileCopier, PAUSES_BEFORE_TRIES_MS, SOURCE_CHANGED } from "../../server/files/file-copy.ts";
import { STILL_WRITTEN, waitForRest } from "../../server/files/files-at-rest.ts";
import { whenScanned } from "../../server/files/held-files.ts";

/** Larger than usual, since the page is told of each piece. */
const PIECE_BYTES = 1024 * 1024;

/** For files of one piece: opening streams for them takes much longer than copying. */
const copyInThread = createFileCopier();

const sourceChanged = (path: string) =>
  Object.assign(new Error(`"${basename(path)}" changed while it was copied. Try again when it is saved.`), {
    code: SOURCE_CHANGED,
  });
export const preparationCancelled = () =>
  Object.assign(new Error("Import preparation was cancelled."), { code: "IMPORT_CANCELLED" });

/**
 * Copies into a new file once nobody seems to be writing the source any more, and anew when it is saved meanwhile.
 * `onProgress` hears then that the bytes of that try don't count. When it fails, what it has written so far stays until the
 * staging folder goes.
 */
export async function copyLocalImportFile(
  sourcePath: string,
  destinationPath: string,
  { signal, onProgress }: { signal?: AbortSignal; onProgress?: (chunkBytes: number) => void } = {},
): Promise<void> {
  try {
    signal?.throwIfAborted();
    await waitForRest([sourcePath], signal);
    const { size, atime, mtime } = await stat(sourcePath);
    if (size <= PIECE_BYTES) {
      const bytes = await copyInThread(sourcePath, destinationPath);
      signal?.throwIfAborted();
      onProgress?.(bytes);
    } else {
      await copyLarge();
    }
    await utimes(destinationPath, atime, mtime); // the import would take a new file for one that is still written
  } catch (error) {
    if (signal?.aborted) throw preparationCancelled();
    const { code } = error as NodeJS.ErrnoException;
    throw code === SOURCE_CHANGED || code === STILL_WRITTEN ? sourceChanged(sourcePath) : error;
  }

  async function copyLarge(): Promise<void> {
    let isWhole = await copyOnce("wx");
    for (const pauseMs of PAUSES_BEFORE_TRIES_MS) {
      if (isWhole) return;
      await wait(pauseMs, undefined, { signal });
      isWhole = await copyOnce("w");
    }
    if (!isWhole) throw sourceChanged(sourcePath);
  }

  /** False when the source has changed meanwhile. */
  async function copyOnce(flags: "wx" | "w"): Promise<boolean> {
    const { size, mtimeMs } = await stat(sourcePath);
    let copied = 0;
    const file = await whenScanned(() => open(sourcePath)); // the stream closes it
    const source = file.createReadStream({ highWaterMark: PIECE_BYTES, end: size }); // one byte more, if it grows
    await pipeline(source, countBytes, createWriteStream(destinationPath, { flags }), { signal });
    const after = await stat(sourcePath);
    const isWhole = copied === size && after.size === size && after.mtimeMs === mtimeMs;
    if (!isWhole) onProgress?.(-copied);
    return isWhole;

    async function* countBytes(chunks: AsyncIterable<Buffer>) {
      for await (const chunk of chunks) {
        copied += chunk.length;
        onProgress?.(chunk.length);
        yield chunk;
      }
    }
  }
}
