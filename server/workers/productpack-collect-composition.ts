/*
 * Builds workers that collect products, from a provider of any mode or straight from a browser
 * collector or a service's client. The two special forms wrap their source as a provider and go
 * through the general one, which joins provider interface, handler and worker. Each checks the
 * operation it needs first, so a missing one fails before anything is built.
 */
import { requireOperations } from "../../common/exact-record.ts";
import { fixedFailures, orFail } from "../../common/fixed-failures.ts";
import {
  type BrowserCollector,
  type CompatibleClient,
  createTaobaoBrowserSessionProvider,
  createTaobaoCompatibleApiProvider,
  createTaobaoProviderInterface,
} from "../products/collection/taobao-providers.ts";
import type { LeaseLoopOptions } from "./lease-loop-worker.ts";
import { createProductpackCollectHandler } from "./productpack-collect-handler.ts";
import { createProductpackCollectWorker } from "./productpack-collect-worker.ts";

type TaobaoProvider = Parameters<typeof createTaobaoProviderInterface>[0];

/**
 * Each way of composing has its own failure. Since the special forms call the general one inside
 * their own `orFail`, their callers see the failure of the form they used.
 */
const { invalid: collectInvalid } = fixedFailures("productpack_collect_composition", {
  invalid: "ProductPack collect composition is invalid.",
});
const { invalid: browserInvalid } = fixedFailures("productpack_browser_composition", {
  invalid: "ProductPack browser composition is invalid.",
});
const { invalid: compatibleInvalid } = fixedFailures("productpack_compatible_composition", {
  invalid: "ProductPack compatible composition is invalid.",
});

/** A worker that takes tasks of the type "commerce.taobao.product.read" as soon as it is started. */
export function createProductpackCollectComposition({
  providerId: id,
  mode,
  implementation,
  ...options
}: LeaseLoopOptions & Omit<TaobaoProvider, "id"> & { providerId: string }) {
  return orFail(collectInvalid, () => {
    requireOperations(implementation, "collect");
    const taobaoProvider = createTaobaoProviderInterface({ id, mode, implementation });
    const productpackCollectHandler = createProductpackCollectHandler({ taobaoProvider });
    // `metadata` is taken out so that it can be replaced by one that also names the provider; the
    // worker's other members are passed on unchanged.
    const { metadata, ...loop } = createProductpackCollectWorker({ ...options, productpackCollectHandler });
    return Object.freeze({ ...loop, metadata: Object.freeze({ providerId: id, mode, ...metadata }) });
  });
}

/** One that reads products in a browser. */
export function createProductpackBrowserComposition({
  browserCollector,
  ...options
}: LeaseLoopOptions & { browserCollector: BrowserCollector }) {
  return orFail(browserInvalid, () => {
    requireOperations(browserCollector, "collect");
    return composeWith(createTaobaoBrowserSessionProvider({ browserCollector }), options);
  });
}

/** One that asks a service for them. */
export function createProductpackCompatibleComposition({
  compatibleClient,
  ...options
}: LeaseLoopOptions & { compatibleClient: CompatibleClient }) {
  return orFail(compatibleInvalid, () => {
    requireOperations(compatibleClient, "fetchProduct");
    return composeWith(createTaobaoCompatibleApiProvider({ compatibleClient }), options);
  });
}

/**
 * Serves both kinds of source, though its type is taken from the browser's provider: the two are
 * used alike.
 */
function composeWith(source: ReturnType<typeof createTaobaoBrowserSessionProvider>, options: LeaseLoopOptions) {
  const { id: providerId, mode } = source.metadata();
  // Hands on the product number alone, whatever else the request holds.
  const implementation = { collect: ({ productId }: { productId: string }) => source.collect({ productId }) };
  const { metadata, ...loop } = createProductpackCollectComposition({ ...options, providerId, mode, implementation });
  // Callers get a function here, which returns the same frozen object each time.
  return Object.freeze({ ...loop, metadata: () => metadata });
}
