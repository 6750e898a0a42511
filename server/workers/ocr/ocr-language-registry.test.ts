/*
 * Checks which spellings of a language tag are found, which are refused and with which code, and
 * where "auto" may stand.
 */
import { expect, test } from "vitest";
import { createOcrLanguageRegistry } from "./ocr-language-registry.ts";

const { get, normalizeRequest } = createOcrLanguageRegistry();

test("a language is found by every spelling of its tag, and by the regions that write like it", () => {
  const found = ["EN", "ZH-hant", "zh-cn", "zh-HK"].map((tag) => get(tag).id);
  expect(found).toEqual(["en", "zh-Hant", "zh-Hans", "zh-Hant"]);
});

// "en-US" and "zh" are well-formed tags without an entry. "e" is too short, an underscore is no
// separator, and four letters alone make no language.
for (const [tag, kind] of Object.entries({
  "en-US": "unsupported",
  zh: "unsupported",
  e: "invalid",
  en_US: "invalid",
  auto: "invalid",
})) {
  test(`"${tag}" is ${kind}`, () => {
    expect(() => get(tag)).toThrow(expect.objectContaining({ code: `ocr_language_registry_${kind}` }));
  });
}

test("only the source may be left to the engine", () => {
  expect(normalizeRequest({ sourceLanguage: "auto", targetLanguage: "JA" })).toMatchObject({
    sourceLanguage: "auto",
    source: null,
    targetLanguage: "ja",
    target: { fonts: ["Noto Sans CJK JP", "Noto Sans JP"] },
  });
  // "AUTO" isn't the exact word that is compared, so it is read as a tag and refused.
  for (const request of [
    { sourceLanguage: "en", targetLanguage: "auto" },
    { sourceLanguage: "AUTO", targetLanguage: "en" },
  ]) {
    expect(() => normalizeRequest(request)).toThrow("OCR language registry request is invalid.");
  }
});
