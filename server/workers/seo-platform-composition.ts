import { fixedFailures, orFail } from "../../common/fixed-failures.ts";
import {
  createModelPlatformComposition,
  type ModelPlatformOptions,
} from "../ai/platform/model-platform-composition.ts";
import { createSeoStructuredOutputValidator } from "../listings/seo/seo-rules.ts";
import type { LeaseLoopOptions } from "./lease-loop-worker.ts";
import { createSeoWorkerComposition } from "./seo-worker-composition.ts";

type SeoPlatformOptions = LeaseLoopOptions & Omit<ModelPlatformOptions, "structuredOutputs">;

const REQUIRED_SEO_CAPABILITIES = ["ai.chat", "ai.structured_output"];

const failures = fixedFailures("seo_platform_composition", { invalid: "SEO platform composition is invalid." });

/**
 * A worker that has listings written anew by these providers. Each is asked with the listing and what its marketplace
 * expects, makes a prompt of that, and answers a text: one JSON object with title, description and keywords.
 */
export function createSeoPlatformComposition({ runtime, intervalMs, leaseSeconds, ...platform }: SeoPlatformOptions) {
  return orFail(failures.invalid, () => {
    const structuredOutputs = { seo: createSeoStructuredOutputValidator() };
    const { invoke, providers } = createModelPlatformComposition({ ...platform, structuredOutputs });
    const isAble = providers.every(({ capabilities }) =>
      REQUIRED_SEO_CAPABILITIES.every((capability) => capabilities.includes(capability)),
    );
    if (!isAble) throw failures.invalid();
    const worker = createSeoWorkerComposition({ runtime, modelGateway: { invoke }, intervalMs, leaseSeconds });
    return Object.freeze({ ...worker, providers });
  });
}
