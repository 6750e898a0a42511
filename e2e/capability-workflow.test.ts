/*
 * Sends one job through four steps, collect, watermark, seo and ocr, as a background worker runs
 * them. The shop and the language model are hosts of a simulated outside world, while the
 * program's own processors do the work between them. Each handler finds its own input and the
 * answers of the steps before it, so titles and pictures travel from one to the next. The test
 * reads the finished job row and then the translated picture itself.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { createOpenAiCompatibleProvider } from "../server/ai/brains/openai-compatible-provider.ts";
import { createModelPlatformComposition } from "../server/ai/platform/model-platform-composition.ts";
import { downloadFile } from "../server/core/download-helper.ts";
import { createSeoProcessor } from "../server/listings/seo/seo-processor.ts";
import { createSeoRules, createSeoStructuredOutputValidator } from "../server/listings/seo/seo-rules.ts";
import { createTaobaoCompatibleApiProvider } from "../server/products/collection/taobao-providers.ts";
import { createCapabilityRuntime } from "../server/tasks/capability-runtime.ts";
import { createAssetLocalStoreComposition } from "../server/tasks/object-store/asset-local-store-composition.ts";
import { createCapabilityWorkflowWorkerComposition } from "../server/workers/capability-workflow-worker-composition.ts";
import { createOcrRuntimeComposition } from "../server/workers/ocr/ocr-runtime-composition.ts";
import { applyWatermarkToFile } from "../server/workers/watermark-picture.ts";
import type {
  CapabilityStepContext,
  CapabilityStepHandlers,
} from "../server/workers/workflow/capability-workflow-runner.ts";
import { createTestFolder } from "../testing/folders.ts";
import { addJobRow, readJobRow } from "../testing/jobs.ts";
import { openTestLibrary } from "../testing/library.ts";
import { openOutsideWorld } from "../testing/outside-world.ts";
import { createScriptedModel } from "../testing/scripted-model.ts";
import { drawPoster, POSTER_TEXTS, putWorkerProgram, readEnglish } from "./spanish-poster.ts";

/** What the steps below answer. */
interface Results {
  /**
   * The ocr step has no entry, because no step after it reads its answer.
   */
  collect: { title: string; picture: string };
  watermark: { file: string };
  seo: { title: string };
}

/**
 * Serves both as the model's scripted reply and as the result that is expected of the seo step.
 */
const listing = { title: "Red vase", description: "", keywords: ["vase"] };

/** One step, told what it is given and what the steps before it have answered. */
function step(work: (given: { input: never; prior: Results }) => Promise<unknown>): CapabilityStepHandlers["seo"] {
  // An input of type never fits every parameter, so the handlers can pass it on without casts.
  // Nothing checks its shape at run time.
  return ({ input, priorResults }: CapabilityStepContext) =>
    work({ input: input as never, prior: priorResults as unknown as Results });
}

test("one task collects a product, marks its picture, writes its listing and translates its text", async () => {
  const outside = await openOutsideWorld();
  const shop = outside.host("shop.example");
  const picture = "https://shop.example/7.png";
  shop.get(
    "/7",
    (_req, res) => void res.json({ productId: "7", title: "红花瓶", description: "", imageUrls: [picture] }),
  );
  shop.get("/7.png", (_req, res) => void res.type("png").send(drawPoster()));
  const model = createScriptedModel();
  outside.host("models.example").use(model.app);
  // Registered under the title that the shop gives. JSON.stringify leaves these characters as they
  // are, so the listing comes back only if the collected title has reached the model.
  model.answers("红花瓶", JSON.stringify(listing));

  const folder = createTestFolder();
  const compatibleClient = {
    // Returns the shop's raw JSON; the collector below turns it into the fields and media that the
    // first step reads.
    fetchProduct: async ({ productId }: { productId: string }) =>
      (await fetch(`https://shop.example/${productId}`)).json(),
  };
  const collector = createTaobaoCompatibleApiProvider({ compatibleClient });
  const brain = createOpenAiCompatibleProvider({ endpoint: "https://models.example/v1", model: "m" });
  const modelGateway = createModelPlatformComposition({
    structuredOutputs: { seo: createSeoStructuredOutputValidator() },
    providers: [
      {
        id: "writer",
        capabilities: ["ai.chat", "ai.structured_output"],
        // Bridges the gateway and the chat provider: the whole input goes out as JSON in one user
        // message, and the reply comes back as text that isn't parsed here.
        async invoke({ input }) {
          const { text, model } = await brain.complete([{ role: "user", content: JSON.stringify(input) }]);
          return { output: text, model };
        },
      },
    ],
  });
  const seoProcessor = createSeoProcessor({ modelGateway, seoRules: createSeoRules() });
  const picturesFolder = join(folder, "pictures");
  const pictures = createAssetLocalStoreComposition({ rootDir: picturesFolder });
  // The program gets the same folder that the picture store uses, so both sides work on the same
  // stored files.
  const scriptPath = putWorkerProgram(folder, picturesFolder);
  const ocr = createOcrRuntimeComposition({ executablePath: process.execPath, scriptPath });
  // The names must match the steps in the job's payload, which are the keys of inputs below.
  const handlers: CapabilityStepHandlers = {
    collect: step(async ({ input }) => {
      const { fields, media } = await collector.collect(input);
      // Only the first picture of the product goes on to the next step.
      return { title: fields.title, picture: (media[0] as { url: string }).url };
    }),
    watermark: step(async ({ input, prior }) => {
      const source = join(folder, "7.png");
      await downloadFile(prior.collect.picture, source);
      const destination = join(folder, "7_marked.png");
      // The input is the watermark's own settings. Source and destination both lie in the one
      // folder that is named as root.
      return { file: await applyWatermarkToFile({ source, destination, payload: input, roots: [folder] }) };
    }),
    seo: step(async ({ input, prior }) => {
      const request = { profileId: input, source: { title: prior.collect.title } };
      return (await seoProcessor.process(request)).listing;
    }),
    ocr: step(async ({ input, prior }) => {
      // The OCR runtime takes the id of a stored asset, not a path, so the marked picture is put
      // into the store first.
      const sourceAssetId = await pictures.write({ mediaType: "image/png", bytes: readFileSync(prior.watermark.file) });
      const languages = { sourceLanguage: "es", targetLanguage: input };
      const { result } = await ocr.execute({ version: "0.1.0", jobId: "workflow", sourceAssetId, ...languages });
      const texts = result.regions.map(({ sourceText }) => sourceText);
      // The name comes from the seo step and the picture from the watermark step, so this step
      // draws on more than one earlier answer.
      return { name: prior.seo.title, texts, picture: result.outputAssetId };
    }),
  };

  const db = openTestLibrary();
  const runtime = createCapabilityRuntime({ db });
  const worker = createCapabilityWorkflowWorkerComposition({ runtime, handlers, intervalMs: 10 });
  // Registered before the start, so the worker is stopped even when an expectation fails.
  onTestFinished(() => void worker.stop());
  const watermark = { text: "Vendido por Ana", color: "#20304a", opacity: 1 };
  // The order of the keys is the order of the steps, since Object.keys keeps it. A step moved
  // before one whose answer it reads would find nothing in prior.
  const inputs = { collect: { productId: "7" }, watermark, seo: "ebay-us", ocr: "en" };
  const id = addJobRow(db, { type: "capability.workflow.run", payload: { steps: Object.keys(inputs), inputs } });
  worker.start();
  // A failed job ends the wait as well, so a broken step shows up at once and not after five
  // minutes. The expectations below still demand the full results.
  await expect.poll(() => readJobRow(db, id).status, { timeout: 300_000 }).toMatch(/done|failed/);
  const { version, steps, results } = JSON.parse(readJobRow(db, id).result!);
  expect([version, steps]).toEqual(["0.1.0", ["collect", "watermark", "seo", "ocr"]]);
  // The watermark's text at the end of the texts shows that the marked picture was read and not
  // the one from the shop.
  expect(results).toEqual({
    collect: { title: "红花瓶", picture },
    watermark: { file: join(folder, "7_marked.png") },
    seo: listing,
    ocr: { name: "Red vase", texts: [...POSTER_TEXTS, watermark.text], picture: expect.any(String) },
  });
  const { bytes } = await pictures.read({ assetId: results.ocr.picture });
  // The words must come in this order, and the s flag lets the gaps run across line breaks. The
  // last one, "sold", belongs to the watermark "Vendido por Ana", so the mark has been translated
  // too.
  expect(readEnglish(bytes)).toMatch(/lamp.*wood.*warm light.*free.*sold/is);
});
