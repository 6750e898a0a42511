/*
 * Stands between a leased task and the processor: it checks the task, reads the request from its
 * payload, has it processed and checks the answer. These four steps have a failure each, so the
 * message tells which of them went wrong.
 */
import { anything, exactRecord, oneOf } from "../../common/exact-record.ts";
import { fixedFailures, orFail } from "../../common/fixed-failures.ts";
import { readSeoRequest, readSeoResult } from "../listings/seo/seo-processor.ts";
import type { TaskHandler } from "./lease-loop-worker.ts";

const failures = fixedFailures("seo_worker_handler", {
  task_invalid: "SEO Worker task is invalid.",
  payload_invalid: "SEO Worker payload is invalid.",
  failed: "SEO Worker Handler failed.",
  result_invalid: "SEO Worker result is invalid.",
});

/**
 * The payload passes unread here, so that a bad one counts as `payload_invalid` and not as
 * `task_invalid`.
 */
const readTask = exactRecord({ type: oneOf("commerce.seo"), payload: anything });

/** Has a listing written anew by whatever processor it is given. */
export function createSeoWorkerHandler({
  seoProcessor,
}: {
  seoProcessor: { process(request: unknown): Promise<unknown> };
}): TaskHandler {
  return Object.freeze({ handle });

  async function handle(task: unknown) {
    const { payload } = orFail(failures.task_invalid, () => readTask(task));
    const request = orFail(failures.payload_invalid, () => readSeoRequest(payload));
    const result = await orFail(failures.failed, () => seoProcessor.process(request));
    // The processor promises no particular type, so its answer is read as strictly as the input.
    return orFail(failures.result_invalid, () => readSeoResult(result));
  }
}
