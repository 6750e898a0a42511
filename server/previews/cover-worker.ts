import { parentPort } from "node:worker_threads";
import { COVER_SOURCES, type CoverSource } from "./cover-sources.ts";

export interface CoverRequest {
  source: CoverSource;
  filePath: string;
}

parentPort?.on("message", async (request: CoverRequest) => {
  const picture = await findPicture(request);
  parentPort!.postMessage(picture, picture ? [picture.buffer] : []);
});

async function findPicture({ source, filePath }: CoverRequest): Promise<Uint8Array<ArrayBuffer> | null> {
  try {
    const picture = await COVER_SOURCES[source](filePath);
    // A copy of its own: the picture may be a piece of a whole file, which would go along.
    return picture && new Uint8Array(picture);
  } catch {
    return null; // no picture to be had this way; others may be tried
  }
}
