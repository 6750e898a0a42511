/*
 * Drives the listing worker from the queue to the finished row, against a scripted model that is
 * served over HTTP. `writer` turns a brain into a provider; `rewrite` adds a task, starts a worker
 * with the given providers, waits until the row is done or failed, and reads it. The tests share
 * `db`, which is opened anew before each of them. A model's reply is set beforehand under a piece
 * of the listing's title, so the title a test asks for decides what comes back.
 */
import type { Database } from "better-sqlite3";
import { beforeEach, expect, onTestFinished, test } from "vitest";
import { addJobRow, readJobRow } from "../../testing/jobs.ts";
import { openTestLibrary } from "../../testing/library.ts";
import { createScriptedModel } from "../../testing/scripted-model.ts";
import { serve } from "../../testing/served-app.ts";
import type { BrainProvider } from "../ai/brains/brain-provider.ts";
import { createOllamaProvider } from "../ai/brains/ollama-provider.ts";
import { createOpenAiCompatibleProvider } from "../ai/brains/openai-compatible-provider.ts";
import type { ProviderRegistration } from "../ai/platform/model-platform-composition.ts";
import { createCapabilityRuntime } from "../tasks/capability-runtime.ts";
import { createSeoPlatformComposition } from "./seo-platform-composition.ts";

/**
 * Five minutes is just the upper bound, as the poll ends once the status fits.
 */
const PATIENCE = { timeout: 300_000 };
const listing = { title: "Lamp with a dragon 龙", description: "Printed in PLA.", keywords: ["lamp", "dragon"] };

let db: Database;
beforeEach(() => {
  db = openTestLibrary();
});

/** Puts a short prompt between the gateway and a brain. */
function writer(brain: BrainProvider): ProviderRegistration {
  return {
    id: brain.id,
    capabilities: ["ai.chat", "ai.structured_output"],
    async invoke({ input }) {
      const messages = [
        { role: "system", content: "Write this listing anew, as JSON with title, description and keywords." },
        { role: "user", content: JSON.stringify(input) },
      ];
      // The model's name is taken from the brain's answer. The first test expects "llama3" there
      // even from the service that was created with "gpt".
      const { text: output, model } = await brain.complete(messages, { model: "llama3" });
      return { model, output };
    },
  };
}

/** Has a worker do one task with these providers, and answers the task's row. */
async function rewrite(title: string, providers: ProviderRegistration[], limits: object = {}) {
  const runtime = createCapabilityRuntime({ db });
  const worker = createSeoPlatformComposition({ runtime, providers, intervalMs: 10, ...limits });
  // Stops the worker even when the poll below gives up, so that it doesn't run on into the next
  // test.
  onTestFinished(() => void worker.stop());
  const id = addJobRow(db, { type: "commerce.seo", payload: { profileId: "ebay-us", source: { title } } });
  worker.start();
  await expect.poll(() => readJobRow(db, id).status, PATIENCE).toMatch(/done|failed/);
  worker.stop();
  const { status, error, result } = readJobRow(db, id);
  return { status, error, result: JSON.parse(result ?? "null") };
}

test("a listing is written anew by a local model, and by a service that is busy at first", async () => {
  const model = createScriptedModel();
  const endpoint = await serve(model.app);
  const ollama = writer(createOllamaProvider({ endpoint }));
  const service = writer(createOpenAiCompatibleProvider({ endpoint: `${endpoint}/v1`, model: "gpt", apiKey: "key" }));
  model.answers("Dragon lamp", JSON.stringify(listing));
  const result = { seoProfileId: "ebay-us", model: "llama3", usage: null, listing };
  expect(await rewrite("Dragon lamp", [ollama])).toEqual({
    status: "done",
    error: null,
    result: { ...result, providerId: "ollama" },
  });

  // The 503 is used up by one request, and then the listing set above counts again. With two
  // attempts the task therefore succeeds, and the service's address appears twice in the requests
  // below.
  model.answers("Dragon lamp", { status: 503, once: true });
  const { status, result: second } = await rewrite("Dragon lamp", [service], { maxAttempts: 2 });
  expect([status, second]).toEqual(["done", { ...result, providerId: "openai-compatible" }]);
  expect(model.requests.map(({ url }) => url.replace(endpoint, ""))).toEqual([
    "/api/chat",
    "/v1/chat/completions",
    "/v1/chat/completions",
  ]);
});

/**
 * `what` is both the key of the model's reply and the end of the listing's title. The limits keep
 * the first two cases short: a reply that never comes is given up after 100 ms, and a busy model
 * after two attempts.
 */
const failures: [
  what: string,
  reply: Parameters<ReturnType<typeof createScriptedModel>["answers"]>[1],
  limits?: object,
][] = [
  ["hangs", new Promise(() => {}), { timeoutMs: 100 }],
  ["is always busy", { status: 429 }, { maxAttempts: 2 }],
  ["answers prose", `Here is your listing:\n${JSON.stringify(listing)}`],
  ["adds a price", JSON.stringify({ ...listing, price: 9 })],
  ["writes too long a title for the marketplace", JSON.stringify({ ...listing, title: "Lamp ".repeat(17) })],
  ["writes what the marketplace forbids", JSON.stringify({ ...listing, description: "Off-Platform Payment only" })],
];
test("the task of a model that does its work badly fails, and the next one succeeds", async () => {
  const model = createScriptedModel();
  const providers = [writer(createOllamaProvider({ endpoint: await serve(model.app) }))];
  for (const [what, reply, limits] of failures) {
    model.answers(what, reply);
    // The row gets the same words whatever went wrong, so the cause can't be read from it.
    const failed = { status: "failed", error: "SEO worker task failed.", result: null };
    // `what` stands on both sides so that a failed comparison names its case.
    expect([what, await rewrite(`A model that ${what}`, providers, limits)]).toEqual([what, failed]);
  }
  // The provider is the one that took part in the six failures, so they must leave nothing behind
  // that blocks it.
  model.answers("Dragon lamp", JSON.stringify(listing));
  expect(await rewrite("Dragon lamp", providers)).toMatchObject({ status: "done" });
});

test("nobody writes listings who can't answer in a fixed form", () => {
  const able = writer(createOllamaProvider());
  const runtime = createCapabilityRuntime({ db });
  // One provider without structured output spoils the whole composition, even next to an able one.
  // For the empty list the `every` check is true, so its refusal comes from another step inside
  // `orFail`.
  for (const providers of [[], [able, { ...able, id: "b", capabilities: ["ai.chat"] }]]) {
    expect(() => createSeoPlatformComposition({ runtime, providers })).toThrow("SEO platform composition is invalid.");
  }
  expect(() => createSeoPlatformComposition({ runtime, providers: [able], leaseSeconds: 1 })).toThrow();
  // `writer` sets no priority, so the 0 is filled in by the composition.
  expect(createSeoPlatformComposition({ runtime, providers: [able] }).providers).toEqual([
    { id: "ollama", capabilities: ["ai.chat", "ai.structured_output"], priority: 0 },
  ]);
});
