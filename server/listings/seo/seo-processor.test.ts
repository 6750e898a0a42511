/*
 * Runs the processor against a mocked gateway that answers whatever a test hands it, with the real
 * marketplace rules behind it. One exchange that succeeds fixes what the gateway is asked and what
 * the caller gets. The other tests spoil the request, the answer or the call itself, and expect
 * the failure code of that stage.
 */
import { expect, test, vi } from "vitest";
import { createSeoProcessor } from "./seo-processor.ts";
import { createSeoRules } from "./seo-rules.ts";

const output = { title: "Dragon", description: "", keywords: ["dragon"] };
/**
 * The spaces around the model's name are deliberate: the result must carry it trimmed.
 */
const answer = {
  profileId: "seo",
  capability: "ai.chat",
  providerId: "local",
  model: " llama3:8b ",
  output,
  usage: null,
};
const request = { profileId: "ebay-us", source: { title: "dragon" } };

/**
 * Hands out the mock beside the processor's own function, so a test can also check whether and how
 * the model was called. The function doesn't need its object, so it can be taken out of it.
 */
function askModel(given: unknown) {
  const invoke = vi.fn(async () => given);
  return { invoke, ...createSeoProcessor({ modelGateway: { invoke }, seoRules: createSeoRules() }) };
}

test("a listing is written anew by the rules of its marketplace", async () => {
  const { invoke, process } = askModel({ ...answer, usage: { outputTokens: 7, inputTokens: 10 } });
  const result = await process(request);
  expect(result).toEqual({
    seoProfileId: "ebay-us",
    providerId: "local",
    model: "llama3:8b",
    usage: { inputTokens: 10, outputTokens: 7 },
    listing: output,
  });
  // The request gave only a title. The gateway sees the missing description and keywords already
  // filled in as empty.
  const source = { title: "dragon", description: "", keywords: [] };
  expect(invoke).toHaveBeenCalledExactlyOnceWith({
    profileId: "seo",
    capability: "ai.chat",
    input: { seoProfileId: "ebay-us", locale: "en-US", marketplace: "ebay-us", source },
  });
});

test("a request that can't be met costs no call", async () => {
  const { invoke, process } = askModel(answer);
  // An unknown marketplace such as amazon ends with the same code as a malformed request, because
  // the profile is looked up in the same guarded step.
  const requests = [
    {},
    { ...request, more: 1 },
    { ...request, profileId: " generic" },
    { ...request, profileId: "amazon" },
    { ...request, source: {} },
  ];
  for (const one of requests)
    await expect(process(one)).rejects.toMatchObject({ code: "seo_processor_request_invalid" });
  expect(invoke).not.toHaveBeenCalled();
});

/**
 * The usage may be null but not undefined. The last answer has the right shape and falls only at
 * the marketplace's rules, as 81 characters are too many for a title there; the code is the same
 * for both kinds.
 */
const answers: Record<string, unknown> = {
  "a text": "{}",
  "another profile": { ...answer, profileId: "chat" },
  "a member too many": { ...answer, cost: 1 },
  "no word of its usage": { ...answer, usage: undefined },
  "half a token": { ...answer, usage: { inputTokens: 0.5 } },
  "a listing as a text": { ...answer, output: JSON.stringify(output) },
  "a title too long for the marketplace": { ...answer, output: { ...output, title: "a".repeat(81) } },
};
for (const [what, given] of Object.entries(answers)) {
  test(`an answer with ${what} isn't passed on`, async () => {
    await expect(askModel(given).process(request)).rejects.toMatchObject({ code: "seo_processor_output_invalid" });
  });
}

test("of a model that fails nothing is told", async () => {
  const modelGateway = { invoke: () => Promise.reject(new Error("key abc is wrong")) };
  const { process } = createSeoProcessor({ modelGateway, seoRules: createSeoRules() });
  // Turns the rejection into a value, so that code, message and cause can be compared at once. The
  // gateway's own message holds a key and must show up in none of them, which is why the cause has
  // to be undefined.
  const failure = await process(request).catch((error) => error);
  expect([failure.code, failure.message, failure.cause]).toEqual([
    "seo_processor_failed",
    "SEO processor failed.",
    undefined,
  ]);
});
