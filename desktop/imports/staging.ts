import { createReadStream, createWriteStream } from "node:fs";
import { rm, stat } from "node:fs/promises";
import { pipeline } from "node:stream/promises";
import { createFileCopier } from "../../server/files/file-copy.ts";

/** What must stay free beyond the copies. */
const DEFAULT_TEMP_SAFETY_BYTES = 256 * 1024 * 1024;
/** Larger than usual, since the page is told of each piece. */
const PIECE_BYTES = 1024 * 1024;

/** For files of one piece: opening streams for them takes much longer than copying. */
const copyInThread = createFileCopier();

const changedMeanwhile = () => new Error("The file changed while it was copied.");
export const preparationCancelled = () =>
  Object.assign(new Error("Import preparation was cancelled."), { code: "IMPORT_CANCELLED" });
const tooLittleSpace = (space: { requiredBytes: number; availableBytes: number; safetyBytes: number }) =>
  Object.assign(new Error("Not enough temporary disk space. Free space or import fewer files."), {
    code: "IMPORT_DISK_SPACE_LOW",
    ...space,
  });

/** Refuses copies that don't fit. Where free space can't be measured (null), they are tried. */
export function assertTemporarySpace(requiredBytes: number, availableBytes: number | null): void {
  const safetyBytes = DEFAULT_TEMP_SAFETY_BYTES;
  if (availableBytes === null || availableBytes >= requiredBytes + safetyBytes) return;
  throw tooLittleSpace({ requiredBytes, availableBytes, safetyBytes });
}

/** Copies into a new file. When it fails, what it has written so far stays until the staging folder goes. */
export async function copyLocalImportFile(
  sourcePath: string,
  destinationPath: string,
  { signal, onProgress }: { signal?: AbortSignal; onProgress?: (chunkBytes: number) => void } = {},
): Promise<void> {
  try {
    signal?.throwIfAborted();
    const { size, mtimeMs } = await stat(sourcePath);
    if (size <= PIECE_BYTES) {
      const bytes = await copyInThread(sourcePath, destinationPath);
      signal?.throwIfAborted();
      onProgress?.(bytes);
      return;
    }
    const source = createReadStream(sourcePath, { highWaterMark: PIECE_BYTES });
    await pipeline(source, countBytes, createWriteStream(destinationPath, { flags: "wx" }), { signal });
    const after = await stat(sourcePath);
    if (after.size !== size || after.mtimeMs !== mtimeMs) throw changedMeanwhile();
  } catch (error) {
    throw signal?.aborted ? preparationCancelled() : error;
  }

  async function* countBytes(chunks: AsyncIterable<Buffer>) {
    for await (const chunk of chunks) {
      onProgress?.(chunk.length);
      yield chunk;
    }
  }
}

/** What can't be removed now goes at the next start. */
export async function removeStaging(folder: string): Promise<void> {
  await rm(folder, { recursive: true, force: true }).catch(() => {});
}
