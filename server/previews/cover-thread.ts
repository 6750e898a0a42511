import { createJobRunner } from "../files/worker-jobs.ts";
import type { COVER_SOURCES, CoverSource } from "./cover-sources.ts";

/** These only wait for another program, and needn't keep those waiting that draw. */
const BY_OTHER_PROGRAMS: readonly CoverSource[] = ["pdf", "ffmpeg-video", "ffmpeg-audio"];

const drawInThread = createCoverThread();
const waitInThread = createCoverThread();

/** Goes one of the ways to a file's picture while the server goes on answering, after earlier requests of its kind. */
export function findCoverInThread(source: CoverSource, filePath: string): Promise<Uint8Array | null> {
  return (BY_OTHER_PROGRAMS.includes(source) ? waitInThread : drawInThread)(source, filePath);
}

function createCoverThread() {
  return createJobRunner<typeof COVER_SOURCES>("server/previews/cover-worker", { timeoutMs: 60_000 });
}
