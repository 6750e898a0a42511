import type { Asset, SmartRule } from "../../shell/assets/library-records.ts";
import { downloadedFiles } from "../asset-facts.ts";

type Matches = (asset: Asset, rule: SmartRule) => boolean;

const RATING_MATCHES: Readonly<Record<string, (rating: number, wanted: number) => boolean>> = {
  gte: (rating, wanted) => rating >= wanted,
  lte: (rating, wanted) => rating <= wanted,
  eq: (rating, wanted) => rating === wanted,
};

const TAG_MATCHES: Readonly<Record<string, (hasTag: boolean) => boolean>> = {
  has: (hasTag) => hasTag,
  eq: (hasTag) => hasTag,
  not: (hasTag) => !hasTag,
};

const FIELD_MATCHES: Readonly<Record<string, Matches>> = {
  tag: ({ tags }, { op, value }) =>
    TAG_MATCHES[op]?.((tags ?? []).some((tag) => tag.toLowerCase() === String(value).toLowerCase())) ?? true,
  source: ({ source }, { value }) => source === value,
  rating: ({ rating }, { op, value }) => RATING_MATCHES[op]?.(rating ?? 0, Number(value)) ?? true,
  addedAfter: ({ addedAt }, { value }) => !isDate(value) || Date.parse(addedAt ?? "") >= Date.parse(value),
  addedBefore: ({ addedAt }, { value }) => !isDate(value) || Date.parse(addedAt ?? "") <= Date.parse(value),
  hasFiles: (asset, { value }) => downloadedFiles(asset).length > 0 === (value === "true"),
};

/** Whether an asset belongs to a smart view; what the rules don't know leaves nothing out. */
export function matchSmartRules(asset: Asset, rules: readonly SmartRule[] = []): boolean {
  return rules.every((rule) => FIELD_MATCHES[rule.field]?.(asset, rule) ?? true);
}

function isDate(text: string): boolean {
  return !Number.isNaN(Date.parse(text));
}
