import { type Check, exactRecord, listOf, orNull, text } from "../../../common/exact-record.ts";

/** The text with which a product is offered. */
export interface SeoListing {
  readonly title: string;
  readonly description: string;
  readonly keywords: readonly string[];
}

const readMembers = exactRecord({ title: text() }, { description: orNull(text()), keywords: orNull(listOf(text())) });

/** A frozen copy of a listing, whose description and keywords may be missing. Anything else is a `RefusedValue`. */
export const readSeoListing: Check<SeoListing> = (value) => {
  const { title, description, keywords } = readMembers(value);
  return Object.freeze({ title, description: description ?? "", keywords: keywords ?? Object.freeze([]) });
};
