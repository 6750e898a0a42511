import { anything, areDistinct, exactRecord, listOf, operation, suchThat, text } from "../../../common/exact-record.ts";
import { fixedFailures, orFail } from "../../../common/fixed-failures.ts";
import { createAiProfiles } from "./ai-profiles.ts";
import { providerId } from "./model-answer.ts";
import { createModelGateway, type GatewaySettings, type ProviderCallContext } from "./model-gateway.ts";
import { CAPABILITY, createProviderRegistry } from "./provider-registry.ts";

/** Somebody who can answer for a model. */
export interface ProviderRegistration {
  id: string;
  capabilities: readonly string[];
  /** From -1000 to 1000, 0 unless told otherwise. */
  priority?: number;
  /**
   * Answers `{ model, output, usage }`, for a stream `{ providerId, model, events }`. Nothing tells the two apart, so a
   * provider serves either the one or the other.
   */
  invoke: (context: ProviderCallContext) => unknown;
}

export interface ModelPlatformOptions extends GatewaySettings {
  /** The first one that can do a thing is the first choice for it; the others follow by priority. */
  providers: readonly ProviderRegistration[];
}

const failures = fixedFailures("model_platform_composition", { invalid: "Model platform composition is invalid." });

const readProvider = exactRecord(
  {
    id: providerId,
    capabilities: suchThat(listOf(text({ pattern: CAPABILITY })), areDistinct),
    invoke: operation<ProviderRegistration["invoke"]>(),
  },
  { priority: anything },
);
const readOptions = exactRecord(
  { providers: suchThat(listOf(readProvider), (providers) => providers.length > 0) },
  {
    timeoutMs: anything,
    maxAttempts: anything,
    retryBaseDelayMs: anything,
    retryMaxDelayMs: anything,
    maxProviderCandidates: anything,
    maxStreamEvents: anything,
    structuredOutputs: anything,
    recordUsage: anything,
  },
);

/** Brings providers together behind one gateway. */
export function createModelPlatformComposition(options: ModelPlatformOptions) {
  return orFail(failures.invalid, () => {
    const { providers, ...settings } = readOptions(options);
    const registry = createProviderRegistry();
    for (const { invoke, ...registration } of providers) registry.register(registration);
    const ask = (context: ProviderCallContext) =>
      providers.find(({ id }) => id === context.providerId)!.invoke(context);
    const gateway = createModelGateway({
      ...(settings as GatewaySettings),
      profiles: createAiProfiles(registry),
      invokeProvider: ask,
      streamProvider: ask,
    });
    return Object.freeze({ ...gateway, providers: registry.list() });
  });
}
