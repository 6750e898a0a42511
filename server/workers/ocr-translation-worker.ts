/*
 * Gives the general lease loop what is particular to translating pictures: the task type, the
 * names and texts for reports and failures, and a payload check that is built from the same member
 * rules as the OCR request.
 */
import { exactRecord } from "../../common/exact-record.ts";
import {
  createLeaseLoopWorker,
  type LeaseLoopOptions,
  type TaskHandler,
  type WorkerKind,
} from "./lease-loop-worker.ts";
import { REQUEST_MEMBERS } from "./ocr/ocr-request.ts";

const KIND: WorkerKind = {
  workerId: "plivora-ocr-translator",
  name: "Plivora OCR Translator",
  capability: "image.ocr_translate",
  failureCode: "ocr_translation_worker",
  failureSubject: "OCR translation Worker",
  taskFailure: "OCR translation task failed.",
  announcesLastStep: true,
  readPayload: exactRecord(REQUEST_MEMBERS),
};

/** Translates the text in pictures. */
export function createOcrTranslationWorker(options: LeaseLoopOptions & { handler: TaskHandler }) {
  return createLeaseLoopWorker(KIND, options);
}
