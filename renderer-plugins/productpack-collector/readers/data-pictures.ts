import { isPlainRecord } from "../../../common/exact-record.ts";
import { absolutizeUrl } from "../text/addresses.ts";
import { firstSet } from "../text/decoded-data.ts";
import { type MediaItem, MOST_MEDIA } from "./reader-result.ts";

/** Where a reader looks for pictures, and what it takes for one. */
export interface PictureSearch {
  isPicture: (text: string) => boolean;
  /** Members that hold a record's own address: the first one that is filled does. */
  addressKeys: readonly string[];
  /** What the names of other members contain that are looked into. */
  memberWords: RegExp;
}

export const PICTURE_FILE = /\.(?:avif|bmp|gif|jpe?g|png|webp)(?:[?#].*)?$/is;

/** The pictures that a value of a shop's data names. Addresses can occur more than once. */
export function findPictures(root: unknown, base: string, source: string, search: PictureSearch): MediaItem[] {
  const pictures: MediaItem[] = [];
  // A record's address is also one of its members: without this, each level would double the work.
  const seen = new Set<unknown>();
  const waiting = [root];
  while (waiting.length > 0 && pictures.length < MOST_MEDIA) {
    const value = waiting.pop();
    if (typeof value === "string") {
      const url = search.isPicture(value) && absolutizeUrl(value, base);
      if (url) pictures.push({ url, source });
    } else if (typeof value === "object" && value !== null && !seen.has(value)) {
      seen.add(value);
      for (const inner of valuesWithin(value, search).reverse()) waiting.push(inner);
    }
  }
  return pictures;
}

function valuesWithin(value: object, { addressKeys, memberWords }: PictureSearch): unknown[] {
  if (!isPlainRecord(value)) return [...(value as unknown[])];
  const members = Object.entries(value).filter(([key]) => memberWords.test(key));
  return [firstSet(...addressKeys.map((key) => value[key])), ...members.map(([, member]) => member)];
}
