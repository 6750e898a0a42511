/*
 * Holds an unknown value to the exact form of a pipeline result. Small checks are joined into one
 * table of members, which `normalize` applies and from which `metadata` takes its field names. The
 * table comes from a function that is given the check for texts, so that another reader can use
 * the same members with other texts. A refusal at any depth comes out as one of two fixed
 * failures.
 */
import {
  type Check,
  exactRecord,
  finiteNumber,
  listOf,
  nameIsOneOf,
  oneOf,
  plainList,
  RefusedValue,
  reasonOf,
  text,
  wholeNumber,
} from "../../../common/exact-record.ts";
import { fixedFailures, orFail } from "../../../common/fixed-failures.ts";
import { assetId, identifier, languageTag, OCR_PROTOCOL_VERSION } from "./ocr-request.ts";

/** What became of a picture: the new ones, the texts that were found in it, and how each stage went. */
export interface OcrResultAudit {
  readonly version: typeof OCR_PROTOCOL_VERSION;
  readonly sourceAssetId: string;
  readonly outputAssetId: string;
  readonly sourceLanguage: string;
  readonly targetLanguage: string;
  readonly stages: readonly OcrStageEntry[];
  readonly regions: readonly OcrRegion[];
  readonly preview: OcrPreview;
  readonly audit: readonly OcrAuditEntry[];
}

/**
 * Taken from `STAGES`, so a stage added there changes this type, the allowed names in audit
 * entries and the number of entries a result must have.
 */
export type OcrStage = (typeof STAGES)[number];

interface OcrStageEntry {
  readonly stage: OcrStage;
  /**
   * There is no word for a stage that failed: a result that names one is refused as a whole.
   */
  readonly status: "completed" | "skipped";
  readonly durationMs: number;
}

export interface OcrRegion {
  readonly regionId: string;
  readonly bbox: { readonly x: number; readonly y: number; readonly width: number; readonly height: number };
  readonly sourceText: string;
  readonly translatedText: string;
  /** From 0 to 1. */
  readonly confidence: number;
}

export interface OcrPreview {
  readonly beforeAssetId: string;
  readonly afterAssetId: string;
  /** Shows both. */
  readonly comparisonAssetId: string;
}

/** Something that a stage has noticed. */
export interface OcrAuditEntry {
  readonly stage: OcrStage;
  readonly code: string;
  readonly severity: "info" | "warning" | "error";
}

/** In the order in which they run. */
export const STAGES = Object.freeze(["detect", "translate", "erase", "layout", "review", "repair", "preview"] as const);

/**
 * `maxStringBytes` holds for each text of a region and counts bytes, not characters: 8,193 times
 * "é" are 16,386 bytes, which is too long.
 */
export const LIMITS = Object.freeze({
  maxDepth: 16,
  maxNodes: 5_000,
  maxStringBytes: 16_384,
  maxRegions: 1_000,
  maxAuditEntries: 1_000,
  maxArrayItems: 1_000,
});

/**
 * Such a name is refused as "forbidden", where other unknown names are "invalid". Entries stand in
 * lower case without separators; the protocol's tests show that `API_key` is caught by `apikey` in
 * the like list for requests.
 */
const isForbidden = nameIsOneOf(`
  prototype proto constructor credential credentials token apikey accesstoken refreshtoken authorization password secret
  privatekey bearer endpoint header headers cookie session provider model transport policy path url binary bytes metadata
`);
/**
 * No member is optional. Nested objects are built with it as well, so the forbidden names hold at
 * each level.
 */
const record = <Members extends object>(members: { readonly [Name in keyof Members]: Check<Members[Name]> }) =>
  exactRecord<Members>(members, {}, isForbidden);

/**
 * There is no upper bound, because a result doesn't tell the size of its picture.
 */
const coordinate = finiteNumber(0);
/**
 * Whole milliseconds, up to one day: 24 * 60 * 60,000 = 86,400,000.
 */
export const duration = wholeNumber(0, 24 * 60 * 60_000);

export const regionMembers = (anyText: Check<string>) => ({
  regionId: identifier,
  bbox: record({ x: coordinate, y: coordinate, width: coordinate, height: coordinate }),
  sourceText: anyText,
  translatedText: anyText,
  confidence: finiteNumber(0, 1),
});

/** The members of an audit entry. */
export const auditMembers = {
  stage: oneOf(...STAGES),
  code: text({ pattern: /^[a-z0-9][a-z0-9._-]{0,95}$/ }),
  severity: oneOf("info", "warning", "error"),
} as const;

/**
 * Position decides: the first entry must be "detect", so a reversed list, which begins with
 * "preview", fails there. The length is compared first because the loop runs over `STAGES`; an
 * eighth entry would otherwise be dropped unnoticed. A skipped stage still needs its entry.
 */
const stageEntries: Check<readonly OcrStageEntry[]> = (value) => {
  const entries = plainList(value);
  if (entries.length !== STAGES.length) throw new RefusedValue();
  return Object.freeze(STAGES.map((stage, index) => stageEntry(stage)(entries[index])));
};
/**
 * Defined after its use above, which works because `stageEntries` isn't called before the module
 * has loaded.
 */
const stageEntry = (stage: OcrStage) =>
  record<OcrStageEntry>({ stage: oneOf(stage), status: oneOf("completed", "skipped"), durationMs: duration });

/** The worker program and whoever starts it hold results to one table; only what a region's texts may be differs. */
export const resultMembers = (anyText: Check<string>) => ({
  version: oneOf(OCR_PROTOCOL_VERSION),
  sourceAssetId: assetId,
  outputAssetId: assetId,
  sourceLanguage: languageTag,
  targetLanguage: languageTag,
  stages: stageEntries,
  regions: listOf(record<OcrRegion>(regionMembers(anyText)), LIMITS.maxRegions),
  preview: record<OcrPreview>({ beforeAssetId: assetId, afterAssetId: assetId, comparisonAssetId: assetId }),
  audit: listOf(record<OcrAuditEntry>(auditMembers), LIMITS.maxAuditEntries),
});
const MEMBERS = resultMembers(text({ maxBytes: LIMITS.maxStringBytes }));
const readResult = record<OcrResultAudit>(MEMBERS);

const failures = fixedFailures("ocr_result_audit_contract", {
  invalid: "OCR result audit is invalid.",
  forbidden: "OCR result audit contains forbidden data.",
});

/** Holds a result to its form. Whether it answers a certain request, its reader has to see. */
export function createOcrResultAuditContract() {
  return Object.freeze({ normalize, metadata });
}

/**
 * The reason of the refusal picks the failure: an asset ID such as "/etc/passwd" is "forbidden", a
 * confidence of 1.01 is "invalid".
 */
function normalize(input: unknown): OcrResultAudit {
  return orFail(
    (cause) => failures[reasonOf(cause)](),
    () => readResult(input),
  );
}

function metadata() {
  return Object.freeze({
    version: OCR_PROTOCOL_VERSION,
    pipeline: STAGES,
    fields: Object.freeze(Object.keys(MEMBERS)),
    limits: LIMITS,
  });
}
