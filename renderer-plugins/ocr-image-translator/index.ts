/*
 * Offers a task that reads the text in pictures and, unless told otherwise, translates it in
 * place. One description names the button, the command and the tool, and holds the fields of the
 * form. The form gives its pictures as lines of text, which `readPayload` turns into the
 * `inputPaths` of the task, while the tool takes them as an array.
 */
import { readPathList } from "../shared/path-list.ts";
import { offerTask, type TaskApi } from "../shared/task-plugin.ts";

/** Has the text in pictures read, and translated where it stands. */
export function activate(api: TaskApi) {
  return offerTask(api, {
    taskType: "image.ocr_translate",
    buttonId: "ocr-image-translator",
    commandId: "ocr-create-task",
    toolName: "ocr.createTask",
    toolParameters: {
      required: ["inputPaths"],
      properties: {
        inputPaths: { type: "array", items: { type: "string" } },
        sourceLanguage: { type: "string" },
        targetLanguage: { type: "string" },
        mode: { type: "string", enum: ["recognize", "inplace"] },
      },
    },
    texts: "ocr",
    fields: {
      images: { label: "ocr.images", kind: "lines", rows: 6 },
      sourceLanguage: { label: "ocr.source", kind: "text", value: "Chinese" },
      targetLanguage: { label: "ocr.target", kind: "text", value: "English" },
      mode: {
        label: "ocr.mode",
        kind: "choice",
        value: "inplace",
        choices: { recognize: "ocr.recognize", inplace: "ocr.inplace" },
      },
    },
    readPayload({ images, sourceLanguage, targetLanguage, mode }) {
      const inputPaths = readPathList(images);
      // Null stands for no task: a form with nothing but blank lines must not start one without
      // pictures.
      if (inputPaths.length === 0) return null;
      return {
        inputPaths,
        sourceLanguage: sourceLanguage.trim(),
        targetLanguage: targetLanguage.trim(),
        mode,
        preserveLayout: true,
      };
    },
  });
}
