import { isDeeperThan, uniqueBy } from "../text/decoded-data.ts";
import {
  FIELD_PRIORITY,
  type FieldSource,
  isEmptyValue,
  type MediaItem,
  MOST_MEDIA,
  type ReaderResult,
} from "./reader-result.ts";

/** No product needs more; data that was nested to do harm could neither be written down nor sent. */
const MOST_LEVELS = 50;

/** Joins what several readers have found: each field comes from the most trusted source, the later one of equals. */
export function mergeReadResults(results: readonly (ReaderResult | null | undefined)[]): ReaderResult {
  const found = results.filter((result) => result !== null && result !== undefined);
  const fields: ReaderResult["fields"] = {};
  const fieldSources: ReaderResult["fieldSources"] = {};
  for (const result of found) {
    for (const [name, value] of Object.entries(result.fields ?? {})) {
      if (isEmptyValue(value) || isDeeperThan(MOST_LEVELS, value)) continue;
      const source = result.fieldSources?.[name] ?? { source: result.source || "unknown", confidence: 0.5 };
      const current = fieldSources[name];
      if (current && trustIn(source) < trustIn(current)) continue;
      fields[name] = value;
      fieldSources[name] = source;
    }
  }
  return {
    fields,
    media: uniqueMedia(found.flatMap(({ media }) => media ?? [])),
    attachments: uniqueMedia(found.flatMap(({ attachments }) => attachments ?? [])),
    fieldSources,
    warnings: uniqueBy(
      found.flatMap(({ warnings }) => warnings ?? []),
      (warning) => warning,
    ),
  };
}

/** A source of a higher rank outdoes every one below it, however confident that is. */
function trustIn({ source, confidence }: FieldSource): number {
  const rank = (FIELD_PRIORITY as readonly string[]).indexOf(source);
  const weight = rank < 0 ? 0 : FIELD_PRIORITY.length - rank;
  return weight * 10 + (confidence || 0);
}

function uniqueMedia(items: readonly MediaItem[]): MediaItem[] {
  return uniqueBy(items, (item) => item.url).slice(0, MOST_MEDIA);
}
