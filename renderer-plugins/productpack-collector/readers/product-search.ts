import { isPlainRecord } from "../../../common/exact-record.ts";
import { type DataRecord, flattenObject } from "../text/decoded-data.ts";

/** Words in the names of a record's members that speak for a product, and how much each group of them counts. */
export type ProductSigns = readonly (readonly [words: RegExp, points: number])[];

const PRODUCT_SIGNS: ProductSigns = [
  [/title|name|subject/i, 2],
  [/price|amount|offer/i, 2],
  [/image|gallery|media|picture|photo/i, 2],
  [/sku|variant|option/i, 2],
  [/desc|detail/i, 1],
  [/product|item|goods/i, 1],
];

/** A title and a price, say. */
const LEAST_SCORE = 4;

/** The record within a value that looks most like a product; of equals the first one. */
export function findBestProduct(value: unknown, signs = PRODUCT_SIGNS): DataRecord | undefined {
  let best: DataRecord | undefined;
  let bestScore = LEAST_SCORE - 1;
  for (const record of flattenObject(value)) {
    const score = scoreProductLike(record, signs);
    if (score > bestScore) [best, bestScore] = [record, score];
  }
  return best;
}

function scoreProductLike(value: unknown, signs = PRODUCT_SIGNS): number {
  let score = 0;
  for (const key of isPlainRecord(value) ? Object.keys(value) : []) {
    for (const [words, points] of signs) if (words.test(key)) score += points;
  }
  return score;
}
