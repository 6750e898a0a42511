import { exactRecord, oneOf, RefusedValue, text } from "../../../common/exact-record.ts";
import { fixedFailures, orFail } from "../../../common/fixed-failures.ts";
import { createExternalProviderContracts } from "../../ai/external-provider-contracts.ts";
import { PROVIDER_ID } from "../../ai/platform/provider-registry.ts";
import { TAOBAO_PRODUCT_PAGE } from "../../core/outside-addresses.ts";
import { createRawProductContract, type RawProduct } from "./raw-product-contract.ts";

interface ProductRequest {
  readonly productId: string;
}

/** Answers later, with a `RawProduct`. */
export interface BrowserCollector {
  collect(request: ProductRequest): Promise<unknown>;
}

/** Answers later, with `{ productId, title, description, imageUrls }`. */
export interface CompatibleClient {
  fetchProduct(request: ProductRequest): Promise<unknown>;
}

interface ProviderContext extends ProductRequest {
  readonly capability: typeof PRODUCT_CAPABILITY;
}

/** A product, and who has read it. */
interface TaobaoProviderResult {
  readonly providerId: string;
  readonly mode: TaobaoProviderMode;
  readonly capability: typeof PRODUCT_CAPABILITY;
  readonly rawProduct: RawProduct;
}

type TaobaoProviderMode = (typeof TAOBAO_PROVIDER_MODES)[number];

export const PRODUCT_CAPABILITY = "commerce.taobao.product.read";
export const TAOBAO_PROVIDER_MODES = ["browser-session", "official-api", "compatible-api"] as const;

const readIdentity = exactRecord({ id: text({ pattern: PROVIDER_ID }), mode: oneOf(...TAOBAO_PROVIDER_MODES) });
const { validateRequest, validateResult } = createExternalProviderContracts();
const { normalize } = createRawProductContract();

const interfaceFailures = fixedFailures("taobao_provider", {
  config_invalid: "Taobao provider configuration is invalid.",
  request_invalid: "Taobao provider request is invalid.",
  failed: "Taobao provider failed.",
  result_invalid: "Taobao provider result is invalid.",
});
const browserFailures = fixedFailures("taobao_browser_session_provider", {
  request_invalid: "Taobao browser session provider request is invalid",
  failed: "Taobao browser session provider collection failed",
  result_invalid: "Taobao browser session provider result is invalid",
});
const compatibleFailures = fixedFailures("taobao_compatible_api_provider", {
  request_invalid: "Taobao compatible API provider request is invalid.",
  failed: "Taobao compatible API provider collection failed.",
  result_invalid: "Taobao compatible API provider result is invalid.",
});

/** Reads products in whatever way it is given, and says with each which way that was. */
export function createTaobaoProviderInterface({
  implementation,
  ...identity
}: {
  id: string;
  mode: TaobaoProviderMode;
  implementation: { collect(context: ProviderContext): unknown };
}) {
  const { id, mode } = orFail(interfaceFailures.config_invalid, () => readIdentity(identity));
  return Object.freeze({ collect, metadata: () => describe(id, mode) });

  async function collect(request: unknown): Promise<TaobaoProviderResult> {
    const rawProduct = await collectProduct(request, {
      failures: interfaceFailures,
      ask: (productId) => implementation.collect(Object.freeze({ capability: PRODUCT_CAPABILITY, productId })),
    });
    return Object.freeze({ providerId: id, mode, capability: PRODUCT_CAPABILITY, rawProduct });
  }
}

/** Has somebody read the product's page in a browser, where the user may be signed in. */
export function createTaobaoBrowserSessionProvider({ browserCollector }: { browserCollector: BrowserCollector }) {
  return Object.freeze({
    collect: (request: unknown) =>
      collectProduct(request, {
        failures: browserFailures,
        ask: (productId) => browserCollector.collect(Object.freeze({ productId })),
        answeredAtOnce: browserFailures.result_invalid,
      }),
    metadata: () => describe("taobao.browser.session", "browser-session"),
  });
}

/** Asks a service that offers the marketplace's products. It knows four plain facts of each. */
export function createTaobaoCompatibleApiProvider({ compatibleClient }: { compatibleClient: CompatibleClient }) {
  return Object.freeze({
    collect: (request: unknown) =>
      collectProduct(request, {
        failures: compatibleFailures,
        ask: (productId) => compatibleClient.fetchProduct(Object.freeze({ productId })),
        answeredAtOnce: compatibleFailures.failed,
        toRawProduct: rawProductFrom,
      }),
    metadata: () => describe("taobao.compatible.api", "compatible-api"),
  });
}

function describe(id: string, mode: TaobaoProviderMode) {
  return Object.freeze({ id, mode, capability: PRODUCT_CAPABILITY });
}

async function collectProduct(
  request: unknown,
  {
    failures,
    ask,
    answeredAtOnce,
    toRawProduct = (answer) => answer,
  }: {
    failures: typeof browserFailures;
    ask: (productId: string) => unknown;
    /** The failure of whoever should take the time to look, and doesn't. */
    answeredAtOnce?: () => Error;
    toRawProduct?: (answer: unknown, productId: string) => unknown;
  },
): Promise<RawProduct> {
  const { productId } = orFail(failures.request_invalid, () => validateRequest(PRODUCT_CAPABILITY, request));
  const answer = orFail(failures.failed, () => ask(productId));
  if (answeredAtOnce && !(answer instanceof Promise)) throw answeredAtOnce();
  const found = await answer;
  return orFail(failures.result_invalid, () => normalize(toRawProduct(found, productId)));
}

function rawProductFrom(answer: unknown, productId: string): RawProduct {
  const { title, description, imageUrls, ...product } = validateResult(PRODUCT_CAPABILITY, answer);
  if (product.productId !== productId) throw new RefusedValue();
  const source = "compatible-api";
  return {
    rawVersion: "0.1.0",
    sourceUrl: `${TAOBAO_PRODUCT_PAGE}?id=${encodeURIComponent(productId)}`,
    sourcePlatform: "taobao-compatible-api",
    site: { siteId: "taobao", marketplace: "CN", collectionMode: source },
    fields: { productId, title, description },
    media: imageUrls.map((url) => ({ type: "image", url })),
    attachments: [],
    fieldSources: { productId: source, title: source, description: source, imageUrls: source },
    warnings: [],
    evidence: { source, validated: true },
  };
}
