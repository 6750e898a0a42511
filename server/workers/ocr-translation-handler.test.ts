/*
 * Checks the handler on both sides of the runtime, which is a stub here: a bad task is refused
 * before the runtime is called, and an answer that doesn't fit the request is refused after it.
 */
import { expect, test, vi } from "vitest";
import { ocrResult } from "../../testing/ocr-result.ts";
import { createOcrTranslationHandler } from "./ocr-translation-handler.ts";

const payload = { jobId: "job", sourceAssetId: "a", sourceLanguage: "es", targetLanguage: "en" };

/**
 * Each breaks one rule. In the last, "shop.SES-sion.png" becomes "shopsessionpng" once it is in
 * lower case and without punctuation, and that contains "session".
 */
const TASKS: Record<string, object> = {
  "of another type": { type: "image.watermark", payload },
  "with paths": { type: "image.ocr_translate", payload: { ...payload, inputPaths: ["a.png"] } },
  "with what looks like a secret": {
    type: "image.ocr_translate",
    payload: { ...payload, sourceAssetId: "shop.SES-sion.png" },
  },
};
for (const [what, task] of Object.entries(TASKS)) {
  test(`a task ${what} never reaches the engine`, async () => {
    const execute = vi.fn();
    const handling = createOcrTranslationHandler({ runtime: { execute } }).handle(task as never);
    await expect(handling).rejects.toMatchObject({ code: "ocr_translation_handler_task_invalid" });
    expect(execute).not.toHaveBeenCalled();
  });
}

test("only an answer for the same picture and languages counts", async () => {
  const handle = (answer: unknown) =>
    createOcrTranslationHandler({ runtime: { execute: async () => answer } }).handle({
      type: "image.ocr_translate",
      payload,
    });
  // The unchanged result passes, so each refusal below comes from the one member that was changed.
  expect(await handle(ocrResult())).toEqual(ocrResult());
  for (const change of [{ sourceAssetId: "b" }, { sourceLanguage: "pt" }, { targetLanguage: "de" }]) {
    await expect(handle(ocrResult(change))).rejects.toMatchObject({ code: "ocr_translation_handler_failed" });
  }
});
