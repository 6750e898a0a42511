/*
 * Runs texts of both kinds through the check and expects no misfits.
 */
import { expect, test } from "vitest";
import { isNaturalLanguageQuery } from "./natural-language.ts";

test("questions and requests are told from words to look for", () => {
  const questions = [
    "red dragon statue",
    "lamp?",
    "最近的灯",
    "龙呢",
    "rated 4",
    "推荐一个",
    "LAST  month",
    "a、bcdef，gh",
  ];
  // "a b c" has enough words but is too short; "thunder" contains "under" only inside a word.
  const words = ["", "red dragon", "Ratings", "a b c", "thunder", "龙"];
  expect(questions.filter((text) => !isNaturalLanguageQuery(text))).toEqual([]);
  expect(words.filter(isNaturalLanguageQuery)).toEqual([]);
});
