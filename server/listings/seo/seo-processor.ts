import { exactRecord, oneOf, text, wholeNumber } from "../../../common/exact-record.ts";
import { readSeoListing, type SeoListing } from "./seo-listing.ts";
import { PROFILE_ID, type SeoRuleProfile, type SeoRules } from "./seo-rules.ts";

/** Whoever asks a language model. Its answer is checked here. */
interface ModelGateway {
  invoke(request: { profileId: "seo"; capability: "ai.chat"; input: object }): Promise<unknown>;
}

export interface SeoResult {
  readonly seoProfileId: string;
  readonly providerId: string;
  readonly model: string;
  readonly usage: Readonly<ModelUsage> | null;
  readonly listing: SeoListing;
}

interface ModelUsage {
  inputTokens?: number;
  outputTokens?: number;
  totalTokens?: number;
}

const PROVIDER_ID = /^[a-z\d][a-z\d._-]{0,95}$/;
const MODEL_ID = /^[A-Za-z\d][\w.:/-]{0,127}$/;
const COUNT = wholeNumber(0, Number.MAX_SAFE_INTEGER);

const requestInvalid = () => seoFailure("request_invalid", "SEO processor request is invalid.");
const askingFailed = () => seoFailure("failed", "SEO processor failed.");
const outputInvalid = () => seoFailure("output_invalid", "SEO processor output is invalid.");

const readRequest = exactRecord({ profileId: text({ pattern: PROFILE_ID }), source: readSeoListing });
const readUsage = exactRecord<object, ModelUsage>({}, { inputTokens: COUNT, outputTokens: COUNT, totalTokens: COUNT });
const readAnswer = exactRecord({
  profileId: oneOf("seo"),
  capability: oneOf("ai.chat"),
  providerId: text({ pattern: PROVIDER_ID }),
  model: (value) => text({ pattern: MODEL_ID })(typeof value === "string" ? value.trim() : value),
  output: readSeoListing,
  usage: (value) => (value === null ? null : readUsage(value)),
});

/**
 * Has a language model write a listing anew, and answers it only when it keeps the rules of its marketplace. Its failures
 * say nothing of what was asked or answered.
 */
export function createSeoProcessor({ modelGateway, seoRules }: { modelGateway: ModelGateway; seoRules: SeoRules }) {
  return Object.freeze({ process });

  async function process(request: unknown): Promise<SeoResult> {
    const { profile, source } = orFail(requestInvalid, () => {
      const { profileId, source } = readRequest(request);
      return { profile: seoRules.get(profileId), source };
    });
    const answer = await ask(profile, source);
    const { providerId, model, usage, output: listing } = orFail(outputInvalid, () => readAnswer(answer));
    if (!seoRules.validate(profile.id, listing).valid) throw outputInvalid();
    return Object.freeze({ seoProfileId: profile.id, providerId, model, usage, listing });
  }

  async function ask({ id, locale, marketplace }: SeoRuleProfile, source: SeoListing): Promise<unknown> {
    const input = Object.freeze({ seoProfileId: id, locale, marketplace, source });
    try {
      return await modelGateway.invoke(Object.freeze({ profileId: "seo", capability: "ai.chat", input }));
    } catch {
      throw askingFailed();
    }
  }
}

function orFail<Result>(failure: () => Error, work: () => Result): Result {
  try {
    return work();
  } catch {
    throw failure();
  }
}

function seoFailure(code: string, message: string): Error {
  return Object.assign(new Error(message), { code: `seo_processor_${code}` });
}
