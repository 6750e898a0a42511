import { exactRecord, oneOf, RefusedValue, suchThat } from "../../common/exact-record.ts";
import { fixedFailures, orFail } from "../../common/fixed-failures.ts";
import type { TaskHandler } from "./lease-loop-worker.ts";
import { OCR_PROTOCOL_VERSION, type OcrRequest, REQUEST_MEMBERS } from "./ocr/ocr-request.ts";
import { isAnswerTo, readOcrResult } from "./ocr/ocr-worker-protocol.ts";

const failures = fixedFailures("ocr_translation_handler", {
  task_invalid: "OCR translation handler task is invalid.",
  failed: "OCR translation handler failed.",
});

const SECRET_WORDS =
  /secret|credential|token|authorization|password|privatekey|bearer|endpoint|header|cookie|session|apikey/;

/** Names travel through tasks, results and file names, so none may look as if it carried a secret. */
const isHarmless = (name: string) => !SECRET_WORDS.test(name.toLowerCase().replace(/[^a-z0-9]/g, ""));

const readTask = exactRecord({
  type: oneOf("image.ocr_translate"),
  payload: exactRecord({
    jobId: suchThat(REQUEST_MEMBERS.jobId, isHarmless),
    sourceAssetId: suchThat(REQUEST_MEMBERS.sourceAssetId, isHarmless),
    sourceLanguage: suchThat(REQUEST_MEMBERS.sourceLanguage, isHarmless),
    targetLanguage: suchThat(REQUEST_MEMBERS.targetLanguage, isHarmless),
  }),
});

/** Has the text of a picture translated by whatever runtime it is given, and takes only an answer to its own request. */
export function createOcrTranslationHandler({
  runtime,
}: {
  runtime: { execute(request: OcrRequest): Promise<unknown> };
}): TaskHandler {
  return Object.freeze({ handle });

  async function handle(task: unknown) {
    const { payload } = orFail(failures.task_invalid, () => readTask(task));
    const request = Object.freeze({ version: OCR_PROTOCOL_VERSION, ...payload } as const);
    return orFail(failures.failed, async () => {
      const result = readOcrResult(await runtime.execute(request));
      if (!isAnswerTo(request, result)) throw new RefusedValue();
      return result;
    });
  }
}
