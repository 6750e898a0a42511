import { exactRecord, oneOf, RefusedValue, text } from "../../../common/exact-record.ts";
import { orFail } from "../../../common/fixed-failures.ts";
import { copyPlain } from "../../../common/plain-copy.ts";
import { identifier, OCR_PROTOCOL_VERSION, type OcrRequest, readOcrRequest } from "../ocr/ocr-request.ts";
import { LIMITS, type OcrResultAudit, resultMembers } from "../ocr/ocr-result-audit-contract.ts";
import { isAnswerTo, MAX_REQUEST_BYTES, MAX_RESULT_BYTES, type OcrResult } from "../ocr/ocr-worker-protocol.ts";
import { parseStrictJson } from "../ocr/strict-json.ts";

export { MAX_REQUEST_BYTES, MAX_RESULT_BYTES, OCR_PROTOCOL_VERSION as VERSION };

/** Says only which side was wrong. */
export class OcrProtocolError extends Error {}

const requestInvalid = () => new OcrProtocolError("OCR protocol request is invalid.");
const resultInvalid = () => new OcrProtocolError("OCR protocol result is invalid.");

/** A text as it stands in a picture: one line of it. */
export const lineOfText = text({ maxBytes: LIMITS.maxStringBytes, pattern: /^[^\r\n\0]*$/ });
const readMembers = exactRecord<OcrResultAudit>(resultMembers(lineOfText));

/** A result that we may write. It is held to less than one that is read: to 495 regions, for example. */
export function readOwnResult(result: unknown): OcrResultAudit {
  return readMembers(copyPlain(result, { maxDepth: LIMITS.maxDepth, maxValues: LIMITS.maxNodes }));
}

export function decodeRequest(line: Uint8Array): OcrRequest {
  return orFail(requestInvalid, () => {
    if (line.length > MAX_REQUEST_BYTES) throw new RefusedValue();
    const written = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(line);
    if (!/^[^\r\n]+\n$/.test(written)) throw new RefusedValue();
    return readOcrRequest(parseStrictJson(written));
  });
}

const readEnvelope = exactRecord<OcrResult>({
  version: oneOf(OCR_PROTOCOL_VERSION),
  jobId: identifier,
  result: readOwnResult,
});

/** The line has its line feed. */
export function encodeResult(request: OcrRequest, envelope: OcrResult): Uint8Array {
  return orFail(resultInvalid, () => {
    const checked = readEnvelope(envelope);
    const line = Buffer.from(`${JSON.stringify(checked)}\n`);
    if (!isAnswerTo(request, checked) || line.length > MAX_RESULT_BYTES) throw new RefusedValue();
    return line;
  });
}
