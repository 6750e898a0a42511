/*
 * Carries out a single collecting task: the task is checked, the provider is asked for the
 * product, and its answer is checked before it becomes the result. A bad task and a failed
 * collection have different failures.
 */
import { exactRecord, oneOf } from "../../common/exact-record.ts";
import { fixedFailures, orFail } from "../../common/fixed-failures.ts";
import { createExternalProviderContracts } from "../ai/external-provider-contracts.ts";
import { providerId } from "../ai/platform/model-answer.ts";
import { createRawProductContract } from "../products/collection/raw-product-contract.ts";
import { PRODUCT_CAPABILITY, TAOBAO_PROVIDER_MODES } from "../products/collection/taobao-providers.ts";
import type { TaskHandler } from "./lease-loop-worker.ts";

const failures = fixedFailures("productpack_collect", {
  task_invalid: "ProductPack collect task is invalid.",
  failed: "ProductPack collect failed.",
});

const { validateRequest } = createExternalProviderContracts();
const readTask = exactRecord({
  type: oneOf(PRODUCT_CAPABILITY),
  payload: (payload) => validateRequest(PRODUCT_CAPABILITY, payload),
});
const readResult = exactRecord({
  providerId,
  mode: oneOf(...TAOBAO_PROVIDER_MODES),
  capability: oneOf(PRODUCT_CAPABILITY),
  rawProduct: createRawProductContract().normalize,
});

/** Has a product read by whatever provider it is given. Nothing but a raw product gets into the task's result. */
export function createProductpackCollectHandler({
  taobaoProvider,
}: {
  /**
   * The answer may be a plain value or a promise, and counts as unknown until `readResult` has
   * checked it.
   */
  taobaoProvider: { collect(request: { readonly productId: string }): unknown };
}): TaskHandler {
  return Object.freeze({ handle });

  async function handle(task: unknown) {
    // Comes before the provider is asked, so a bad payload never causes a request to a shop.
    const { payload } = orFail(failures.task_invalid, () => readTask(task));
    return orFail(failures.failed, async () => readResult(await taobaoProvider.collect(payload)));
  }
}
