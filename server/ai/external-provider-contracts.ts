import { type Checks, exactRecord, listOf, suchThat, text } from "../../common/exact-record.ts";
import { fixedFailures, orFail } from "../../common/fixed-failures.ts";
import { canonicalAddress } from "../../common/web-address.ts";

type ExternalCapability = keyof typeof CONTRACTS;
type RequestOf<Capability extends ExternalCapability> = ReturnType<(typeof CONTRACTS)[Capability]["readRequest"]>;
type ResultOf<Capability extends ExternalCapability> = ReturnType<(typeof CONTRACTS)[Capability]["readResult"]>;

const language = text({ maxLength: 44, pattern: /^[A-Za-z]{2,8}(?:-[A-Za-z0-9]{1,8}){0,4}$/ });
const productId = text({ pattern: /^[A-Za-z0-9][A-Za-z0-9_-]{0,127}$/ });
const pictureAddress = suchThat(canonicalAddress("https:"), (address) => new URL(address).hash === "");

/** What goes to outside services that are no language models, and what may come back. */
const CONTRACTS = {
  "translation.text": contract({ text: 100_000, language: 44 }, (limits) => ({
    request: {
      text: text({ minLength: 1, maxLength: limits.text }),
      sourceLanguage: language,
      targetLanguage: language,
    },
    result: { text: text({ maxLength: limits.text }), sourceLanguage: language, targetLanguage: language },
  })),
  "ocr.image.recognize": contract(
    { assetId: 128, mimeType: 70, languageHints: 16, language: 44, text: 1_000_000 },
    (limits) => ({
      request: {
        assetId: text({ pattern: /^[A-Za-z0-9][A-Za-z0-9._:-]{0,127}$/ }),
        mimeType: text({ pattern: /^image\/[a-z0-9][a-z0-9.+-]{0,63}$/ }),
        languageHints: listOf(language, limits.languageHints),
      },
      result: { text: text({ maxLength: limits.text }), language },
    }),
  ),
  "commerce.taobao.product.read": contract(
    { productId: 128, title: 500, description: 10_000, imageUrls: 50, imageUrl: 2_048 },
    (limits) => ({
      request: { productId },
      result: {
        productId,
        title: text({ minLength: 1, maxLength: limits.title }),
        description: text({ maxLength: limits.description }),
        imageUrls: listOf(
          suchThat(pictureAddress, ({ length }) => length <= limits.imageUrl),
          limits.imageUrls,
        ),
      },
    }),
  ),
};

const failures = fixedFailures("external_provider_contract", {
  capability_invalid: "External provider capability is unknown.",
  request_invalid: "External provider request is invalid.",
  result_invalid: "External provider result is invalid.",
});

/** Holds requests and results to their contracts: no login, address or rule travels along with them. */
export function createExternalProviderContracts() {
  return Object.freeze({ list, get, validateRequest, validateResult });
}

function list() {
  return Object.freeze((Object.keys(CONTRACTS) as ExternalCapability[]).map(get));
}

function get(capability: ExternalCapability) {
  const { requestFields, resultFields, limits } = contractOf(capability);
  return Object.freeze({ capability, requestFields, resultFields, limits });
}

function validateRequest<Capability extends ExternalCapability>(capability: Capability, request: unknown) {
  const { readRequest } = contractOf(capability);
  return orFail(failures.request_invalid, () => readRequest(request)) as RequestOf<Capability>;
}

function validateResult<Capability extends ExternalCapability>(capability: Capability, result: unknown) {
  const { readResult } = contractOf(capability);
  return orFail(failures.result_invalid, () => readResult(result)) as ResultOf<Capability>;
}

function contractOf(capability: ExternalCapability) {
  if (!Object.hasOwn(CONTRACTS, capability)) throw failures.capability_invalid();
  return CONTRACTS[capability];
}

/** The limits are told to whoever asks; most checks are made of them. */
function contract<Limits extends object, Request extends object, Result extends object>(
  limits: Limits,
  members: (limits: Limits) => { request: Checks<Request>; result: Checks<Result> },
) {
  const { request, result } = members(limits);
  return {
    limits: Object.freeze(limits),
    requestFields: Object.freeze(Object.keys(request)),
    resultFields: Object.freeze(Object.keys(result)),
    readRequest: exactRecord(request),
    readResult: exactRecord(result),
  };
}
