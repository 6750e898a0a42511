import { type Check, exactRecord, nameIsOneOf, oneOf, RefusedValue, text } from "../../../common/exact-record.ts";

/** Which picture is to be translated, and how. Pictures have names, never places. */
export interface OcrRequest {
  readonly version: typeof OCR_PROTOCOL_VERSION;
  readonly jobId: string;
  readonly sourceAssetId: string;
  readonly sourceLanguage: string;
  readonly targetLanguage: string;
}

export const OCR_PROTOCOL_VERSION = "0.1.0";

export const identifier = text({ pattern: /^[A-Za-z0-9][A-Za-z0-9._:-]{0,127}$/ });
export const languageTag = text({ pattern: /^[A-Za-z]{2,8}(?:-[A-Za-z0-9]{1,8})*$/ });

/** An address, or a path from a root, a drive or a computer. */
const PLACE = /^(?:[a-z][a-z0-9+.-]*:\/\/|[a-z]:[\\/]|\/|\\\\)/i;

export const assetId: Check<string> = (value) => {
  if (typeof value === "string" && PLACE.test(value)) throw new RefusedValue("forbidden");
  return identifier(value);
};

/** What a task says of its picture. */
export const REQUEST_MEMBERS = {
  jobId: identifier,
  sourceAssetId: assetId,
  sourceLanguage: languageTag,
  targetLanguage: languageTag,
};

/** How pictures are found and who translates them is settled where the worker is put together, not by a request. */
const isForbidden = nameIsOneOf(`
  prototype proto constructor path url binary bytes command shell executable cwd env args credential credentials token
  apikey accesstoken refreshtoken authorization password secret privatekey bearer endpoint header headers cookie session
  provider model transport policy tojson
`);

export const readOcrRequest = exactRecord<OcrRequest>(
  { version: oneOf(OCR_PROTOCOL_VERSION), ...REQUEST_MEMBERS },
  {},
  isForbidden,
);
