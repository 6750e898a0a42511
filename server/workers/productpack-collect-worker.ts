/*
 * Describes the collector to the general lease loop, which does the actual work with the handler
 * it is given.
 */
import { exactRecord, text } from "../../common/exact-record.ts";
import {
  createLeaseLoopWorker,
  type LeaseLoopOptions,
  type TaskHandler,
  type WorkerKind,
} from "./lease-loop-worker.ts";

/**
 * The payload is checked here for its length only: "7.1" passes, and is refused later, before a
 * collector is asked.
 */
const KIND: WorkerKind = {
  workerId: "plivora-productpack-collector",
  name: "Plivora ProductPack Collector",
  capability: "commerce.taobao.product.read",
  failureCode: "productpack_collect_worker",
  failureSubject: "ProductPack collect Worker",
  taskFailure: "ProductPack collection failed.",
  announcesLastStep: true,
  readPayload: exactRecord({ productId: text({ minLength: 1, maxLength: 128 }) }),
};

/** Reads a product from a shop. */
export function createProductpackCollectWorker({
  productpackCollectHandler: handler,
  ...options
}: LeaseLoopOptions & { productpackCollectHandler: TaskHandler }) {
  return createLeaseLoopWorker(KIND, { ...options, handler });
}
