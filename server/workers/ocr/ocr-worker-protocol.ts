/*
 * Turns a request into a line of JSON and a line of JSON into a result, refusing whatever doesn't
 * have the agreed form. Both ways check size and members, and both give fixed failures with codes
 * of this module. `isAnswerTo` is a step of its own: decoding knows nothing of the request, so a
 * well-formed result may still belong to another one.
 */
import { byteLength, type Check, exactRecord, oneOf, RefusedValue, reasonOf } from "../../../common/exact-record.ts";
import { fixedFailures, orFail } from "../../../common/fixed-failures.ts";
import { identifier, OCR_PROTOCOL_VERSION, type OcrRequest, REQUEST_MEMBERS, readOcrRequest } from "./ocr-request.ts";
import { createOcrResultAuditContract, type OcrResultAudit } from "./ocr-result-audit-contract.ts";
import { parseStrictJson } from "./strict-json.ts";

export interface OcrResult {
  readonly version: typeof OCR_PROTOCOL_VERSION;
  readonly jobId: string;
  readonly result: OcrResultAudit;
}

export type OcrWorkerProtocol = ReturnType<typeof createOcrWorkerProtocol>;

export const MAX_REQUEST_BYTES = 4_096;
export const MAX_RESULT_BYTES = 2_097_152;

/** Of all values together: each of their bytes counts as the six that it would take if it were escaped. */
const MAX_VALUE_BYTES = Math.floor((MAX_REQUEST_BYTES - 128) / 6);

const failures = fixedFailures("ocr_worker_protocol", {
  request_invalid: "OCR Worker protocol request is invalid.",
  request_forbidden: "OCR Worker protocol request contains forbidden data.",
  request_too_large: "OCR Worker protocol request is too large.",
  result_invalid: "OCR Worker protocol result is invalid.",
  result_too_large: "OCR Worker protocol result is too large.",
});

const RESULT_MEMBERS = {
  version: oneOf(OCR_PROTOCOL_VERSION),
  jobId: identifier,
  result: createOcrResultAuditContract().normalize,
};
export const readOcrResult: Check<OcrResult> = exactRecord(RESULT_MEMBERS);

/**
 * The version isn't compared, since the checks of both sides allow only one.
 */
export function isAnswerTo(request: OcrRequest, { jobId, result }: OcrResult): boolean {
  return (
    jobId === request.jobId &&
    result.sourceAssetId === request.sourceAssetId &&
    result.sourceLanguage === request.sourceLanguage &&
    result.targetLanguage === request.targetLanguage
  );
}

/**
 * What passes between us and the worker program: a line of JSON to it, and one back. Its own side of this is
 * `ocr-runtime/ocr-protocol.ts`.
 */
export function createOcrWorkerProtocol() {
  return Object.freeze({ encodeRequest, decodeResult, metadata });
}

/** The line has its line feed. */
function encodeRequest(request: OcrRequest): string {
  const checked = orFail(
    (cause) => failures[`request_${reasonOf(cause)}`](),
    () => readOcrRequest(request),
  );
  // Even if each byte were escaped, the line would fit: 661 * 6 = 3,966 bytes for the values and
  // 85 for names, signs and line feed make 4,051 of 4,096.
  if (byteLength(Object.values(checked).join("")) > MAX_VALUE_BYTES) throw failures.request_too_large();
  // Written from the checked copy, whose members have the order of the table, and not from the
  // caller's object.
  return `${JSON.stringify(checked)}\n`;
}

/** The line comes without its line feed. */
function decodeResult(line: string): OcrResult {
  // Comes before the parsing, so that an oversized line costs no more than counting its bytes.
  if (byteLength(line) > MAX_RESULT_BYTES) throw failures.result_too_large();
  return orFail(failures.result_invalid, () => {
    // JSON allows line breaks between its tokens, so the parser alone would accept a result spread
    // over several lines.
    if (/[\r\n]/.test(line)) throw new RefusedValue();
    return readOcrResult(parseStrictJson(line));
  });
}

function metadata() {
  return Object.freeze({
    version: OCR_PROTOCOL_VERSION,
    requestFields: Object.freeze(["version", ...Object.keys(REQUEST_MEMBERS)]),
    resultFields: Object.freeze(Object.keys(RESULT_MEMBERS)),
    limits: Object.freeze({ maxRequestBytes: MAX_REQUEST_BYTES, maxResultBytes: MAX_RESULT_BYTES }),
    framing: "json-line",
  });
}
