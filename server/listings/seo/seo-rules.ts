/*
 * Checks the text of a listing against the limits and prohibited terms of a marketplace profile. A
 * check first resolves the profile id, then reads the listing, and only then gathers findings, so
 * a bad id is reported before a bad listing. Broken rules come back as findings in a verdict,
 * while an unusable id or listing throws an error with a code. The profiles are built once and
 * shared by the callers. The widest of them also sets the bounds of the schema for a language
 * model's answer.
 */
import { copyPlain } from "../../../common/plain-copy.ts";
import { createStructuredOutputValidator } from "../../ai/platform/structured-output.ts";
import { readSeoListing, type SeoListing } from "./seo-listing.ts";

/** What a marketplace asks of the text of a listing. Lengths are counted in code points. */
interface SeoRuleProfile {
  readonly id: string;
  readonly locale: string;
  readonly marketplace: string;
  readonly title: Readonly<LengthBounds>;
  readonly description: Readonly<LengthBounds>;
  readonly keywords: { readonly maxItems: number; readonly maxLength: number };
  /** Lower-case texts that no part may contain. */
  readonly prohibitedContent: { readonly terms: readonly string[] };
}

interface LengthBounds {
  minLength: number;
  maxLength: number;
}

interface SeoRuleFinding {
  code:
    | "title_required"
    | "title_too_long"
    | "description_too_long"
    | "too_many_keywords"
    | "keyword_too_long"
    | "prohibited_content";
  field: keyof SeoListing;
}

interface SeoRuleVerdict {
  profileId: string;
  valid: boolean;
  findings: readonly SeoRuleFinding[];
}

export type SeoRules = ReturnType<typeof createSeoRules>;

/**
 * Its bounds go into the schema below as well. A profile that allowed more than this one would
 * have longer answers turned down by the schema before its own rules were asked.
 */
const GENERIC: SeoRuleProfile = {
  id: "generic",
  locale: "en-US",
  marketplace: "generic",
  title: { minLength: 1, maxLength: 200 },
  description: { minLength: 0, maxLength: 5000 },
  keywords: { maxItems: 20, maxLength: 64 },
  prohibitedContent: { terms: ["counterfeit", "illegal goods"] },
};
const PROFILES = frozen([
  GENERIC,
  {
    id: "ebay-us",
    locale: "en-US",
    marketplace: "ebay-us",
    title: { minLength: 1, maxLength: 80 },
    description: { minLength: 0, maxLength: 4000 },
    keywords: { maxItems: 12, maxLength: 50 },
    prohibitedContent: { terms: ["counterfeit", "illegal goods", "contact information", "off-platform payment"] },
  },
]);
/**
 * Lower-case words joined by single hyphens: "ebay-us" fits, while "eBay-us", "ebay--us" and
 * "2-us" don't. It has no g flag, so repeated tests keep no position between calls.
 */
export const PROFILE_ID = /^[a-z][a-z\d]*(-[a-z\d]+)*$/;

/** What a language model must answer to be taken for a listing at all: the bounds are those of the widest profile. */
const SEO_LISTING_SCHEMA = {
  type: "object",
  properties: {
    title: { type: "string", ...GENERIC.title },
    description: { type: "string", ...GENERIC.description },
    keywords: {
      type: "array",
      minItems: 0,
      maxItems: GENERIC.keywords.maxItems,
      items: { type: "string", minLength: 0, maxLength: GENERIC.keywords.maxLength },
    },
  },
  required: ["title", "description", "keywords"],
  additionalProperties: false,
} as const;

/**
 * Built anew for each throw, so the stack trace belongs to the failing call. Callers can tell the
 * two errors apart by their code.
 */
const inputInvalid = () => Object.assign(new Error("SEO rules input is invalid."), { code: "seo_rules_input_invalid" });
const profileUnknown = () =>
  Object.assign(new Error("SEO rules profile is unknown."), { code: "seo_rules_profile_unknown" });

/** Reads the listing in what a language model has answered. */
export function createSeoStructuredOutputValidator() {
  return createStructuredOutputValidator({ schema: SEO_LISTING_SCHEMA });
}

/** Hands out the profiles and holds listings against them. */
export function createSeoRules() {
  return Object.freeze({ list: () => PROFILES, get, validate });

  function validate(profileId: unknown, listing: unknown): SeoRuleVerdict {
    const profile = get(profileId);
    // The list is frozen on its own because freezing the verdict doesn't reach into it.
    const findings = Object.freeze(findFaults(profile, readListing(listing)));
    return Object.freeze({ profileId: profile.id, valid: findings.length === 0, findings });
  }
}

function frozen(profiles: readonly SeoRuleProfile[]): readonly SeoRuleProfile[] {
  // The nesting runs list, profile, prohibitedContent, terms. A profile with a deeper part needs
  // another look at maxDepth.
  return copyPlain(profiles, { maxDepth: 4 }) as readonly SeoRuleProfile[];
}

function get(profileId: unknown): SeoRuleProfile {
  // A value that isn't a string ends as invalid input, just like a malformed id. Blanks around an
  // id are forgiven, but capitals aren't. Only a well-formed id without a profile counts as
  // unknown.
  const id = typeof profileId === "string" ? profileId.trim() : "";
  if (!PROFILE_ID.test(id)) throw inputInvalid();
  const profile = PROFILES.find((known) => known.id === id);
  if (!profile) throw profileUnknown();
  return profile;
}

function readListing(listing: unknown): SeoListing {
  try {
    return readSeoListing(listing);
  } catch {
    // Whatever the reader throws becomes the one input error, so callers don't learn which part
    // was wrong.
    throw inputInvalid();
  }
}

function findFaults(rules: SeoRuleProfile, { title, description, keywords }: SeoListing): SeoRuleFinding[] {
  const findings: SeoRuleFinding[] = [];
  const report = (code: SeoRuleFinding["code"], field: SeoRuleFinding["field"]) => findings.push({ code, field });

  if (lengthOf(title) < rules.title.minLength) report("title_required", "title");
  if (lengthOf(title) > rules.title.maxLength) report("title_too_long", "title");
  if (lengthOf(description) > rules.description.maxLength) report("description_too_long", "description");
  if (keywords.length > rules.keywords.maxItems) report("too_many_keywords", "keywords");
  // One finding stands for all overlong keywords, however many there are.
  if (keywords.some((keyword) => lengthOf(keyword) > rules.keywords.maxLength)) report("keyword_too_long", "keywords");
  // Joining with a blank lets a term match across neighbours: the keywords "illegal" and "goods"
  // together contain "illegal goods". Terms also match inside longer words, and a field gets at
  // most one such finding.
  for (const [field, written] of Object.entries({ title, description, keywords: keywords.join(" ") })) {
    const lowered = written.toLowerCase();
    const isProhibited = rules.prohibitedContent.terms.some((term) => lowered.includes(term));
    if (isProhibited) report("prohibited_content", field as keyof SeoListing);
  }
  return findings;
}

function lengthOf(written: string): number {
  // Spreading splits by code point, so an emoji outside the basic plane counts as 1 where length
  // would say 2.
  return [...written].length;
}
