import { execFileSync, spawn } from "node:child_process";
import { join, resolve } from "node:path";
import { createCanvas } from "@napi-rs/canvas";
import { expect, onTestFinished, test } from "vitest";
import { createAssetLocalStoreComposition } from "../server/tasks/object-store/asset-local-store-composition.ts";
import { createTestFolder, putFile } from "../testing/folders.ts";
import { startPlivora } from "./plivora.ts";

const TEXTS = ["Lámpara de mesa", "Hecha a mano de madera", "Luz cálida para leer", "Envío gratis en dos días"];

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
  expect(result.result.regions.map((region: { sourceText: string }) => region.sourceText)).toEqual(TEXTS);
  const { bytes } = await pictures.read({ assetId: result.result.outputAssetId });
  expect(readEnglish(bytes)).toMatch(/lamp.*wood.*warm light.*free/is);
});

function drawPoster(): Buffer {
  const canvas = createCanvas(900, 500);
  const context = canvas.getContext("2d");
  context.fillStyle = "#f6efe2";
  context.fillRect(0, 0, 900, 500);
  context.fillStyle = "#20304a";
  for (const [index, text] of TEXTS.entries()) {
    context.font = `${index === 0 ? 48 : 30}px sans-serif`;
    context.fillText(text, 60, 110 + index * 100);
  }
  return canvas.toBuffer("image/png");
}

/** The worker program gets no environment and no arguments: where the pictures lie stands in it. */
function putWorkerProgram(folder: string, picturesFolder: string): string {
  const modules = ["dist/server/workers/ocr-runtime/ocr-application.js", "e2e/picture-stages.mjs"];
  const [application, stages] = modules.map((path) => JSON.stringify(resolve(path)));
  const program = `
    import { createApplication } from ${application};
    import { createPictureStages } from ${stages};
    process.exit(createApplication(createPictureStages(${JSON.stringify(picturesFolder)}))(0, 1));
  `;
  return putFile(join(folder, "translate.mjs"), program);
}

function startTranslator(address: string, workerProgram: string): void {
  const translator = spawn(process.execPath, ["e2e/picture-translator.mjs", address, workerProgram], {
    stdio: "inherit",
  });
  onTestFinished(() => void translator.kill());
}

function readEnglish(picture: Uint8Array): string {
  const env = { ...process.env, OMP_THREAD_LIMIT: "1" }; // more threads take much longer on a busy machine
  const args = ["-", "-", "-l", "eng", "--psm", "11"];
  return execFileSync("tesseract", args, { input: picture, env, encoding: "utf8", stdio: "pipe" });
}

async function askJson(address: string, body?: object) {
  const headers = { "Content-Type": "application/json" };
  const answer = await fetch(address, body && { method: "POST", headers, body: JSON.stringify(body) });
  return answer.json();
}
