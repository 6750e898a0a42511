/*
 * Turns language tags into frozen records of script, direction and fonts for the translation of
 * pictures. A tag is brought into canonical form, a few Chinese regions are mapped to their
 * script, and the result is looked up by id. A request goes through the same lookup for both of
 * its languages, unless its source is "auto". The tables are built once on loading and shared by
 * all registries.
 */
import { exactRecord, RefusedValue, text } from "../../../common/exact-record.ts";
import { fixedFailures, orFail } from "../../../common/fixed-failures.ts";

/** A language that the translation of pictures is meant for. Nothing has been tried or approved yet for any of them. */
interface OcrLanguage {
  /**
   * In canonical spelling, since the lookup compares it exactly.
   */
  readonly id: string;
  readonly script: string;
  readonly direction: "ltr" | "rtl";
  readonly fonts: readonly string[];
  readonly ocrCapabilities: readonly string[];
  readonly translatorCapabilities: readonly string[];
  /**
   * This and the three below are literal types, so a record that claims more doesn't compile.
   */
  readonly evidenceStatus: "declared-candidate-only";
  readonly licenseApproved: false;
  readonly probeApproved: false;
  readonly productionSupported: false;
}

/** In the order in which they would be tried. */
export const OCR_ENGINES = Object.freeze(["pp-ocrv6", "pp-ocrv5-server", "rapidocr-compatibility"]);
const TRANSLATORS = Object.freeze([
  "hy-mt1.5-1.8b-license-pending",
  "deepl-user-configured-disabled",
  "google-user-configured-disabled",
  "azure-user-configured-disabled",
]);

/**
 * Built while the module loads, so `OCR_ENGINES` and `TRANSLATORS` must stand above it:
 * `candidate` reads both.
 */
const LANGUAGES = Object.freeze([
  candidate("zh-Hans", "Hans", ["Noto Sans CJK SC", "Noto Sans SC"]),
  candidate("zh-Hant", "Hant", ["Noto Sans CJK TC", "Noto Sans TC"]),
  candidate("en", "Latn", ["Noto Sans"]),
  candidate("ja", "Jpan", ["Noto Sans CJK JP", "Noto Sans JP"]),
  candidate("ko", "Kore", ["Noto Sans CJK KR", "Noto Sans KR"]),
  candidate("de", "Latn", ["Noto Sans"]),
  candidate("fr", "Latn", ["Noto Sans"]),
  candidate("es", "Latn", ["Noto Sans"]),
  candidate("ar", "Arab", ["Noto Sans Arabic"], "rtl"),
]);
/**
 * Keys must be in canonical spelling and values must be ids from `LANGUAGES`, or the lookup misses
 * them.
 */
const ALIASES = new Map([
  ["zh-CN", "zh-Hans"],
  ["zh-SG", "zh-Hans"],
  ["zh-TW", "zh-Hant"],
  ["zh-HK", "zh-Hant"],
  ["zh-MO", "zh-Hant"],
]);

const METADATA = Object.freeze({
  canonicalization: "BCP-47",
  sourceAutoAllowed: true,
  explicitTargetRequired: true,
  candidateOrder: OCR_ENGINES,
  supportSemantics: "declared-candidate-only",
  productionSupported: false,
});

/**
 * Both have the same message; only the code tells a malformed tag from one without an entry.
 */
const failures = fixedFailures("ocr_language_registry", {
  invalid: "OCR language registry request is invalid.",
  unsupported: "OCR language registry request is invalid.",
});

/** Knows the languages by every spelling of their tags. */
export function createOcrLanguageRegistry() {
  return Object.freeze({ list: () => LANGUAGES, get, normalizeRequest, metadata: () => METADATA });
}

/**
 * For example, "zh-hk" becomes "zh-HK", the alias gives "zh-Hant", and that is an id. "en-US" has
 * no alias and is no id, so it is unsupported: a region is never just cut off.
 */
function get(id: unknown): OcrLanguage {
  const canonical = orFail(failures.invalid, () => canonicalTag(id));
  const known = LANGUAGES.find((language) => language.id === (ALIASES.get(canonical) ?? canonical));
  if (!known) throw failures.unsupported();
  return known;
}

/** The source may be "auto": it is then for the engine to find out. */
function normalizeRequest(request: unknown) {
  const { sourceLanguage, targetLanguage } = orFail(failures.invalid, () => readRequest(request));
  // Only this exact lower-case word counts. A null source is written as "auto" again below.
  const source = sourceLanguage === "auto" ? null : get(sourceLanguage);
  const target = get(targetLanguage);
  return Object.freeze({
    sourceLanguage: source?.id ?? "auto",
    targetLanguage: target.id,
    source,
    target,
    productionSupported: false,
  });
}

/**
 * Sets only bounds of length, so "auto" passes here and can be told apart later.
 */
const tag = text({ minLength: 2, maxLength: 35 });
const readRequest = exactRecord({ sourceLanguage: tag, targetLanguage: tag });

function canonicalTag(value: unknown): string {
  // Corrects upper and lower case, and throws on a malformed tag, which `get` reports as invalid.
  const [canonical] = Intl.getCanonicalLocales(tag(value));
  if (!canonical) throw new RefusedValue();
  return canonical;
}

/**
 * Freezing is shallow, so the list of fonts is frozen separately.
 */
function candidate(id: string, script: string, fonts: string[], direction: "ltr" | "rtl" = "ltr"): OcrLanguage {
  return Object.freeze({
    id,
    script,
    direction,
    fonts: Object.freeze(fonts),
    ocrCapabilities: OCR_ENGINES,
    translatorCapabilities: TRANSLATORS,
    evidenceStatus: "declared-candidate-only",
    licenseApproved: false,
    probeApproved: false,
    productionSupported: false,
  });
}
