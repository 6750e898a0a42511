/*
 * Makes the general lease loop into a listing worker by giving it a fixed description and the
 * handler that does the work.
 */
import { exactRecord, listOf, text } from "../../common/exact-record.ts";
import {
  createLeaseLoopWorker,
  type LeaseLoopOptions,
  type TaskHandler,
  type WorkerKind,
} from "./lease-loop-worker.ts";

/**
 * A payload needs a `profileId` of at least one character and a `source`, whose three members may
 * be missing: a title alone will do.
 */
const KIND: WorkerKind = {
  workerId: "plivora.seo-worker",
  name: "Plivora SEO Worker",
  capability: "commerce.seo",
  failureCode: "seo_worker",
  failureSubject: "SEO worker",
  taskFailure: "SEO worker task failed.",
  announcesLastStep: false,
  readPayload: exactRecord({
    profileId: text({ minLength: 1 }),
    source: exactRecord({}, { title: text(), description: text(), keywords: listOf(text()) }),
  }),
};

/** Writes the texts of a listing. */
export function createSeoWorker({
  runtime,
  seoWorkerHandler: handler,
  intervalMs,
  leaseSeconds,
}: LeaseLoopOptions & { seoWorkerHandler: TaskHandler }) {
  return createLeaseLoopWorker(KIND, { runtime, handler, intervalMs, leaseSeconds });
}
