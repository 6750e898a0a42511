/*
 * Looks at each key's English and Chinese wording as a pair and collects the offending keys, so
 * that a failed comparison with the empty list names them.
 */
import { expect, test } from "vitest";
import { type TextKey, translationTables } from "./index.ts";

type Entry = string | ((...values: unknown[]) => string);

const keys = Object.keys(translationTables.en) as TextKey[];
const entries = (key: TextKey) => [translationTables.en[key], translationTables.zh[key]] as unknown as [Entry, Entry];

test("a key takes the same arguments in English and in Chinese", () => {
  // A function's `length` counts its declared parameters, so a plain text paired with a function
  // differs too: "text" against 1.
  const form = (entry: Entry) => (typeof entry === "function" ? entry.length : "text");
  expect(keys.filter((key) => form(entries(key)[0]) !== form(entries(key)[1]))).toEqual([]);
});

test("no text is empty or holds markup, and none fails when the server leaves arguments out", () => {
  const wording = (entry: Entry) => (typeof entry === "function" ? entry() : entry);
  // A lone "<" or "&" passes, while "<b" and "&amp;" do not.
  const isSound = (text: string) => text.trim() !== "" && !/<[a-z/!]|&#?\w+;/i.test(text);
  expect(keys.filter((key) => !entries(key).map(wording).every(isSound))).toEqual([]);
});
