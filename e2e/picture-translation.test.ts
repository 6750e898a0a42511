import { spawn } from "node:child_process";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { createAssetLocalStoreComposition } from "../server/tasks/object-store/asset-local-store-composition.ts";
import { createTestFolder } from "../testing/folders.ts";
import { startPlivora } from "./plivora.ts";
import { drawPoster, POSTER_TEXTS, putWorkerProgram, readEnglish } from "./spanish-poster.ts";

test("a program beside Plivora takes its tasks over HTTP, and brings a Spanish picture back in English", async () => {
  const folder = createTestFolder();
  const picturesFolder = join(folder, "pictures");
  const pictures = createAssetLocalStoreComposition({ rootDir: picturesFolder });
  const sourceAssetId = await pictures.write({ mediaType: "image/png", bytes: drawPoster() });
  const { address, stop } = await startPlivora();
  onTestFinished(async () => void (await stop()));
  startTranslator(address, putWorkerProgram(folder, picturesFolder));

  const translate = async (task: object) => {
    const payload = { jobId: "poster", sourceAssetId, sourceLanguage: "es", targetLanguage: "en", ...task };
    const { id } = await askJson(`${address}/api/v1/tasks`, { type: "image.ocr_translate", payload });
    const readTask = () => askJson(`${address}/api/v1/tasks/${id}`);
    await expect.poll(readTask).toMatchObject({ status: expect.stringMatching(/done|failed|cancelled/) });
    return readTask();
  };
  expect(await translate({ jobId: "unwanted" })).toMatchObject({ status: "cancelled" });
  expect(await translate({ sourceAssetId: "missing.png" })).toMatchObject({
    status: "failed",
    error: "OCR translation task failed.",
  });
  const { status, result } = await translate({});
  expect(status).toBe("done");
  expect(result.result.regions.map((region: { sourceText: string }) => region.sourceText)).toEqual(POSTER_TEXTS);
  const { bytes } = await pictures.read({ assetId: result.result.outputAssetId });
  expect(readEnglish(bytes)).toMatch(/lamp.*wood.*warm light.*free/is);
});

function startTranslator(address: string, workerProgram: string): void {
  const translator = spawn(process.execPath, ["e2e/picture-translator.mjs", address, workerProgram], {
    stdio: "inherit",
  });
  onTestFinished(() => void translator.kill());
}

async function askJson(address: string, body?: object) {
  const headers = { "Content-Type": "application/json" };
  const answer = await fetch(address, body && { method: "POST", headers, body: JSON.stringify(body) });
  return answer.json();
}
