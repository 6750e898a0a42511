/*
 * Joins the parts of the listing worker from the inside out: gateway and rules make a processor,
 * the processor a handler, and the handler a worker.
 */
import { requireOperations } from "../../common/exact-record.ts";
import { fixedFailures, orFail } from "../../common/fixed-failures.ts";
import { createSeoProcessor, type ModelGateway } from "../listings/seo/seo-processor.ts";
import { createSeoRules } from "../listings/seo/seo-rules.ts";
import type { LeaseLoopOptions } from "./lease-loop-worker.ts";
import { createSeoWorker } from "./seo-worker.ts";
import { createSeoWorkerHandler } from "./seo-worker-handler.ts";

const failures = fixedFailures("seo_worker_composition", { invalid: "SEO worker composition is invalid." });

/** A worker that takes tasks of the type "commerce.seo" as soon as it is started. */
export function createSeoWorkerComposition({
  modelGateway,
  ...options
}: LeaseLoopOptions & { modelGateway: ModelGateway }) {
  // Whatever goes wrong while the parts are built ends as this one failure.
  return orFail(failures.invalid, () => {
    // Checked first, so a gateway without `invoke` is refused before anything is built on it.
    requireOperations(modelGateway, "invoke");
    const seoProcessor = createSeoProcessor({ modelGateway, seoRules: createSeoRules() });
    const seoWorkerHandler = createSeoWorkerHandler({ seoProcessor });
    const { start, stop, tick } = createSeoWorker({ ...options, seoWorkerHandler });
    // Callers get these three methods and can't replace them.
    return Object.freeze({ start, stop, tick });
  });
}
