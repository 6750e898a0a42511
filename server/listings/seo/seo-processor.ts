/*
 * Takes an unknown request through three guarded steps: reading it and finding its marketplace
 * profile, asking the gateway, and reading the answer. Each step has a failure of its own, so a
 * caller can tell by the code how far it came. The listing is then measured against the rules of
 * the same profile before it is returned. No state is kept between calls.
 */
import { type Check, exactRecord, oneOf, orNull, text } from "../../../common/exact-record.ts";
import { fixedFailures, orFail } from "../../../common/fixed-failures.ts";
import { type ModelUsage, modelId, modelUsage, providerId } from "../../ai/platform/model-answer.ts";
import { readSeoListing, type SeoListing } from "./seo-listing.ts";
import { PROFILE_ID, type SeoRules } from "./seo-rules.ts";

/** Whoever asks a language model. Its answer is checked here. */
export interface ModelGateway {
  /**
   * The answer is unknown on purpose: nothing may be used of it before it has been read by the
   * checks below.
   */
  invoke(request: { profileId: "seo"; capability: "ai.chat"; input: object }): Promise<unknown>;
}

interface SeoResult {
  readonly seoProfileId: string;
  readonly providerId: string;
  readonly model: string;
  /**
   * Null when the gateway's answer gives its usage as null.
   */
  readonly usage: Readonly<ModelUsage> | null;
  readonly listing: SeoListing;
}

/** Who has written a listing, and at what cost. */
const AUTHORSHIP = { providerId, model: modelId, usage: orNull(modelUsage) };

export const readSeoRequest = exactRecord({ profileId: text({ pattern: PROFILE_ID }), source: readSeoListing });
/**
 * Checks the shape of a finished result, member by member. It doesn't measure the listing against
 * marketplace rules.
 */
export const readSeoResult: Check<SeoResult> = exactRecord({
  seoProfileId: text({ pattern: PROFILE_ID }),
  ...AUTHORSHIP,
  listing: readSeoListing,
});
/**
 * The profile here is the gateway's, with the fixed id "seo", and not the marketplace profile of
 * the request. A member too many is refused like a missing one.
 */
const readAnswer = exactRecord({
  profileId: oneOf("seo"),
  capability: oneOf("ai.chat"),
  ...AUTHORSHIP,
  output: readSeoListing,
});

const failures = fixedFailures("seo_processor", {
  request_invalid: "SEO processor request is invalid.",
  failed: "SEO processor failed.",
  output_invalid: "SEO processor output is invalid.",
});

/**
 * Has a language model write a listing anew, and answers it only when it keeps the rules of its marketplace. Its failures
 * say nothing of what was asked or answered.
 */
export function createSeoProcessor({ modelGateway, seoRules }: { modelGateway: ModelGateway; seoRules: SeoRules }) {
  return Object.freeze({ process });

  async function process(request: unknown): Promise<SeoResult> {
    // The lookup belongs inside the guard: an id that is well formed but unknown makes it throw,
    // and that too must end as an invalid request before any model is asked.
    const { profile, source } = orFail(failures.request_invalid, () => {
      const { profileId, source } = readSeoRequest(request);
      return { profile: seoRules.get(profileId), source };
    });
    const { id: seoProfileId, locale, marketplace } = profile;
    const input = Object.freeze({ seoProfileId, locale, marketplace, source });
    // Awaited here so that a rejected call becomes the fixed failure, without the gateway's
    // message.
    const answer = await orFail(failures.failed, () =>
      modelGateway.invoke(Object.freeze({ profileId: "seo", capability: "ai.chat", input })),
    );
    const { providerId, model, usage, output: listing } = orFail(failures.output_invalid, () => readAnswer(answer));
    // A listing of the right shape can still break the rules, for example with a title too long.
    // Such findings come back as a value instead of being thrown, so they have to be looked at
    // here.
    if (!seoRules.validate(seoProfileId, listing).valid) throw failures.output_invalid();
    // The profile id comes from the profile that was looked up, not from the answer.
    return Object.freeze({ seoProfileId, providerId, model, usage, listing });
  }
}
