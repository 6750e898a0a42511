import { fixedFailures, orFail } from "../../common/fixed-failures.ts";
import type { LeaseLoopOptions } from "./lease-loop-worker.ts";
import { OCR_PROTOCOL_VERSION } from "./ocr/ocr-request.ts";
import { createOcrRuntimeComposition, type OcrRuntimeOptions } from "./ocr/ocr-runtime-composition.ts";
import { createOcrTranslationHandler } from "./ocr-translation-handler.ts";
import { createOcrTranslationWorker } from "./ocr-translation-worker.ts";

const failures = fixedFailures("ocr_translation_composition", {
  invalid: "OCR translation composition is invalid.",
});

/**
 * A worker that takes tasks of the type "image.ocr_translate" as soon as it is started. The program that does the work is
 * put together from `ocr-runtime/ocr-application.ts` and the stages that somebody has for it.
 */
export function createOcrTranslationComposition({
  runtime,
  intervalMs,
  leaseSeconds,
  ...ocrOptions
}: LeaseLoopOptions & OcrRuntimeOptions) {
  return orFail(failures.invalid, () => {
    const handler = createOcrTranslationHandler({ runtime: createOcrRuntimeComposition(ocrOptions) });
    const { metadata, ...loop } = createOcrTranslationWorker({ runtime, handler, intervalMs, leaseSeconds });
    const { capability: taskType } = metadata;
    const facts = Object.freeze({ ...metadata, taskType, protocolVersion: OCR_PROTOCOL_VERSION });
    return Object.freeze({ ...loop, metadata: () => facts });
  });
}
