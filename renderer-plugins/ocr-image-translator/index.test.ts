/*
 * Checks that picture paths given one per line become a single task, and that blank input makes
 * none.
 */
import { expect, test } from "vitest";
import { tasksFrom } from "../shared/task-api-stand-in.ts";
import { activate } from "./index.ts";

test("each line that isn't empty is a picture, and there must be one", async () => {
  const images = " /a b.png \r\n\n  \n/c.png";
  const payload = {
    inputPaths: ["/a b.png", "/c.png"],
    sourceLanguage: "",
    targetLanguage: "English",
    mode: "inplace",
    preserveLayout: true,
  };
  // Blank lines alone yield no task, so the two inputs give one.
  const tasks = await tasksFrom(activate, { images: " \n\n" }, { images, sourceLanguage: " " });
  expect(tasks).toEqual([{ type: "image.ocr_translate", payload }]);
});
