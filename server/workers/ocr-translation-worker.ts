import { exactRecord, text } from "../../common/exact-record.ts";
import {
  createLeaseLoopWorker,
  type LeaseLoopOptions,
  type TaskHandler,
  type WorkerKind,
} from "./lease-loop-worker.ts";

/** Has no slash, so it can be no path and no address. */
const identifier = text({ pattern: /^[A-Za-z0-9][A-Za-z0-9._:-]{0,127}$/ });
const languageTag = text({ pattern: /^[A-Za-z]{2,8}(?:-[A-Za-z0-9]{1,8})*$/ });

const KIND: WorkerKind = {
  workerId: "plivora-ocr-translator",
  name: "Plivora OCR Translator",
  capability: "image.ocr_translate",
  failureCode: "ocr_translation_worker",
  failureSubject: "OCR translation Worker",
  taskFailure: "OCR translation task failed.",
  announcesLastStep: true,
  readPayload: exactRecord({
    jobId: identifier,
    sourceAssetId: identifier,
    sourceLanguage: languageTag,
    targetLanguage: languageTag,
  }),
};

/** Translates the text in pictures. */
export function createOcrTranslationWorker(options: LeaseLoopOptions & { handler: TaskHandler }) {
  return createLeaseLoopWorker(KIND, options);
}
