import { createJobRunner } from "../files/worker-jobs.ts";
import type { COVER_SOURCES } from "./cover-sources.ts";

/** Goes one of the ways to a file's picture while the server goes on answering, after all earlier requests. */
export const findCoverInThread = createJobRunner<typeof COVER_SOURCES>("server/previews/cover-worker", {
  timeoutMs: 60_000,
});
