/** Controls, invisible format characters and direction marks. */
const INVISIBLE = /[\p{Cc}\u00ad\u200b-\u200f\u2028-\u202e\u2060-\u2064\ufeff]/gu;
const QUERY_SYNTAX = /["\-()*[\]{}&|^~?:\\]/g;
const OPERATOR_WORDS = /\b(?:AND|OR|NOT|NEAR)\b/gi;

/** What a user typed as one quoted phrase for the full-text index; empty when nothing searchable is left of it. */
export function sanitizeFts(query: unknown): string {
  const words = String(query ?? "")
    .replace(INVISIBLE, " ")
    .replace(QUERY_SYNTAX, " ")
    .trim()
    .replace(/\s+/g, " ")
    .replace(OPERATOR_WORDS, "")
    .trim()
    .replace(/\s+/g, " ");
  return words && `"${words}"`;
}
