import { setTimeout as wait } from "node:timers/promises";
import { exactRecord, oneOf, RefusedValue, text, wholeNumber } from "../../../common/exact-record.ts";
import { orFail } from "../../../common/fixed-failures.ts";
import { serverSentEvents } from "../transports/sse-data-parser.ts";
import { OUT_OF_TIME, withinTime } from "../within-time.ts";
import type { AiProfiles } from "./ai-profiles.ts";
import { gatewayFailures as failures } from "./gateway-failures.ts";
import { type AdmittedRequest, admitRequest, type ModelGatewayRequest } from "./gateway-request.ts";
import { type ModelUsage, modelId, readUsage } from "./model-answer.ts";
import type { StructuredOutputValidator } from "./structured-output.ts";

/** What a provider is asked. */
export interface ProviderCallContext extends ModelGatewayRequest {
  readonly providerId: string;
}

/** What a success has cost. */
export interface ModelUsageRecord {
  readonly profileId: string;
  readonly capability: string;
  readonly providerId: string;
  readonly model: string;
  /** Null when the provider says nothing of it. */
  readonly usage: Readonly<ModelUsage> | null;
}

export interface ModelGatewayResult extends ModelUsageRecord {
  /** The provider's text, or what the profile's validator has made of it. */
  readonly output: unknown;
}

interface GatewayLimits {
  /** For one attempt. A provider that is to be passed over when it hangs needs a shorter limit of its own. */
  timeoutMs?: number;
  /** At one provider. */
  maxAttempts?: number;
  /** Before the second attempt; it doubles before the third. */
  retryBaseDelayMs?: number;
  retryMaxDelayMs?: number;
  /** How many are asked before a call fails. */
  maxProviderCandidates?: number;
  maxStreamEvents?: number;
}

export interface GatewaySettings extends GatewayLimits {
  /** By the ids of their profiles. */
  structuredOutputs?: Readonly<Record<string, StructuredOutputValidator>>;
  /** Is told of every success, and waited for. */
  recordUsage?: (record: ModelUsageRecord) => unknown;
}

/** Answers for any provider, at once or later. What it answers is checked here. */
type AskProvider = (context: ProviderCallContext) => unknown;

const TIMEOUTS = ["OPENAI_COMPATIBLE_TIMEOUT", "OLLAMA_TIMEOUT"];
const HTTP_ERRORS = ["OPENAI_COMPATIBLE_HTTP_ERROR", "OLLAMA_HTTP_ERROR"];
const TOO_MANY_REQUESTS = 429;

/** Stands for the answer of a provider that may do better another time. */
class Busy {
  readonly retryAfterMs: number;

  constructor(retryAfterMs = 0) {
    this.retryAfterMs = retryAfterMs;
  }
}

/**
 * The door to the language models. Callers name a purpose and an input; who is asked, how often and how long is decided
 * here. A busy provider is asked again, and then the next one; one that says nothing at all ends the call.
 */
export function createModelGateway({
  profiles,
  invokeProvider,
  streamProvider,
  structuredOutputs = {},
  recordUsage,
  ...settings
}: GatewaySettings & { profiles: AiProfiles; invokeProvider: AskProvider; streamProvider?: AskProvider }) {
  const limits = readLimits(settings);
  return Object.freeze({ invoke, stream });

  async function invoke(request: ModelGatewayRequest): Promise<ModelGatewayResult> {
    const admitted = admitRequest(request, { profiles, maxProviders: limits.maxProviderCandidates });
    const { context, answer } = await askInTurn(admitted);
    const { profileId, capability, providerId } = context;
    const { model, output: said, usage } = orFail(failures.result_invalid, () => readAnswer(answer));
    const validator = structuredOutputs[profileId];
    const output = validator ? orFail(failures.structured_output_invalid, () => validator.parse(said)) : said;
    const record = Object.freeze({ profileId, capability, providerId, model, usage });
    await orFail(failures.usage_record_failed, async () => recordUsage?.(record));
    return Object.freeze({ profileId, capability, providerId, model, output, usage });
  }

  /** Only the first choice is asked, and only once. It answers when it has the whole stream. */
  async function stream(request: ModelGatewayRequest) {
    if (!streamProvider) throw failures.stream_unsupported();
    const { providerIds, ...wanted } = admitRequest(request, { profiles, maxProviders: 1, isStream: true });
    const context = Object.freeze({ ...wanted, providerId: providerIds[0]! });
    const answer = await orFail(failures.stream_failed, () =>
      withinTime(limits.timeoutMs, async () => streamProvider(context)),
    );
    if (answer === OUT_OF_TIME) throw failures.timeout();
    const readStream = exactRecord({
      providerId: oneOf(context.providerId),
      model: modelId,
      events: serverSentEvents(limits.maxStreamEvents),
    });
    const { providerId, model, events } = orFail(failures.stream_result_invalid, () => readStream(answer));
    const { profileId, capability } = wanted;
    return Object.freeze({ profileId, capability, providerId, model, events });
  }

  async function askInTurn({ providerIds, ...wanted }: AdmittedRequest) {
    for (const providerId of providerIds) {
      const context = Object.freeze({ ...wanted, providerId });
      let delayMs = 0;
      for (let attempt = 1; attempt <= limits.maxAttempts; attempt++) {
        if (delayMs > 0) await wait(delayMs);
        const answer = await withinTime(limits.timeoutMs, async () => invokeProvider(context)).catch(busyOrFail);
        if (answer === OUT_OF_TIME) throw failures.timeout();
        if (!(answer instanceof Busy)) return { context, answer };
        const usualDelayMs = limits.retryBaseDelayMs * 2 ** (attempt - 1);
        delayMs = Math.min(limits.retryMaxDelayMs, Math.max(usualDelayMs, answer.retryAfterMs));
      }
    }
    throw failures.provider_failed();
  }
}

function readLimits({
  maxStreamEvents = 1_000,
  timeoutMs = 30_000,
  maxAttempts = 1,
  retryBaseDelayMs = 0,
  retryMaxDelayMs = 30_000,
  maxProviderCandidates = 1,
}: GatewayLimits): Required<GatewayLimits> {
  const limit = (failure: () => Error, value: number, min: number, max: number) =>
    orFail(failure, () => wholeNumber(min, max)(value));
  return {
    maxStreamEvents: limit(failures.stream_config_invalid, maxStreamEvents, 1, 10_000),
    timeoutMs: limit(failures.timeout_invalid, timeoutMs, 1, 300_000),
    maxAttempts: limit(failures.retry_invalid, maxAttempts, 1, 3),
    retryBaseDelayMs: limit(failures.retry_backoff_invalid, retryBaseDelayMs, 0, 60_000),
    retryMaxDelayMs: limit(failures.retry_backoff_invalid, retryMaxDelayMs, retryBaseDelayMs, 300_000),
    maxProviderCandidates: limit(failures.fallback_invalid, maxProviderCandidates, 1, 3),
  };
}

/** The failures are told apart as the providers' adapters name them. */
function busyOrFail(error: unknown): Busy {
  const { code, status, retryAfterMs } = Object(error);
  if (TIMEOUTS.includes(code)) return new Busy();
  const isBusy = status === TOO_MANY_REQUESTS || (Number.isInteger(status) && status >= 500 && status <= 599);
  if (!HTTP_ERRORS.includes(code) || !isBusy) throw failures.provider_failed();
  return new Busy(Number.isInteger(retryAfterMs) && retryAfterMs > 0 ? retryAfterMs : 0);
}

/** Whatever else an answer holds is left behind. */
function readAnswer(answer: unknown) {
  if (typeof answer !== "object" || answer === null) throw new RefusedValue();
  const { model, output, usage = null } = answer as Record<string, unknown>;
  return { model: modelId(model), output: text()(output), usage: usage === null ? null : readUsage(usage) };
}
