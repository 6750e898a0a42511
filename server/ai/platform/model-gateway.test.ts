/*
 * Runs the whole model platform against scripted providers and checks who is asked, what comes
 * back and which code a failure carries. `createPlatform` plays back a list of outcomes for each
 * provider and logs the id in every call, so that retries and fallbacks can be read off as a
 * sequence. The outcomes at the top are shared by many tests and stay unchanged. Time isn't faked:
 * the tests of delays and of silence really wait, which is why their limits are a few dozen
 * milliseconds.
 */
import { expect, test, vi } from "vitest";
import type { ProviderCallContext } from "./model-gateway.ts";
import { createModelPlatformComposition, type ModelPlatformOptions } from "./model-platform-composition.ts";

const request = { profileId: "chat", capability: "ai.chat", input: { question: "Which colour?" } };
/**
 * The spaces around the model's name and the extra `cost` are there to be removed: results carry
 * "m" and the token counts alone.
 */
const red = { model: " m ", output: "Red", usage: { inputTokens: 10, totalTokens: 12, cost: 1 } };
/**
 * Never settles, so only the gateway's own time limit can end a call that waits for it.
 */
const hang = new Promise(() => {});
/**
 * The message holds a made-up key, so that a test can tell whether a provider's words get out to
 * the caller.
 */
const failing = (code: string, more = {}) => Object.assign(new Error("key abc is wrong"), { code, ...more });
/**
 * It takes both the known code and a status of 429 or 500 to 599 to count as busy.
 */
const busy = failing("OLLAMA_HTTP_ERROR", { status: 503 });

/** Gives each provider its outcomes in turn, the last one for ever. `calls` tells who was asked. */
function createPlatform(outcomes: Record<string, unknown[]>, settings: Partial<ModelPlatformOptions> = {}) {
  const calls: string[] = [];
  // The pattern `[...left]` copies each list, so the `shift` below doesn't use up the caller's
  // array.
  const providers = Object.entries(outcomes).map(([id, [...left]]) => ({
    id,
    capabilities: ["ai.chat"],
    invoke: async ({ providerId }: ProviderCallContext) => {
      // The id is taken from the context, not from the entry above, so the log also shows that the
      // gateway filled it in correctly.
      calls.push(providerId);
      const outcome = left.length > 1 ? left.shift() : left[0];
      // Errors are thrown and all else is returned. Returning `hang` from an async function leaves
      // the call pending, as a silent provider would.
      if (outcome instanceof Error) throw outcome;
      return outcome;
    },
  }));
  return { calls, ...createModelPlatformComposition({ providers, ...settings }) };
}

test("a provider that answers is heard, and what it has cost is noted", async () => {
  const recordUsage = vi.fn();
  const { invoke, providers } = createPlatform({ a: [red] }, { recordUsage });
  const origin = { profileId: "chat", capability: "ai.chat", providerId: "a", model: "m" };
  const usage = { inputTokens: 10, totalTokens: 12 };
  expect(await invoke(request)).toEqual({ ...origin, output: "Red", usage });
  expect(recordUsage).toHaveBeenCalledExactlyOnceWith({ ...origin, usage });
  expect(providers).toEqual([{ id: "a", capabilities: ["ai.chat"], priority: 0 }]);
});

/**
 * Both are the highest values that the gateway takes. With no base delay set, the retries follow
 * each other without a pause.
 */
const patient = { maxAttempts: 3, maxProviderCandidates: 3 };
/**
 * `calls` has one letter for each call, in order: "aaab" is three attempts at a, then one at b,
 * and c is never reached. `end` is the id of the provider that answered, or the failure's code
 * without its prefix.
 */
const courses: [what: string, outcomes: Record<string, unknown[]>, settings: object, calls: string, end: string][] = [
  ["a busy one is asked again", { a: [busy, busy, red] }, patient, "aaa", "a"],
  ["then the next one", { a: [busy], b: [red], c: [red] }, patient, "aaab", "b"],
  ["until nobody is left", { a: [busy], b: [busy] }, { maxProviderCandidates: 2 }, "ab", "provider_failed"],
  ["by itself nobody is asked twice", { a: [busy], b: [red] }, {}, "a", "provider_failed"],
  ["a time-out of its own is busyness", { a: [failing("OPENAI_COMPATIBLE_TIMEOUT")], b: [red] }, patient, "aaab", "b"],
  [
    "a refusal ends the call",
    { a: [failing("OLLAMA_HTTP_ERROR", { status: 400 })], b: [red] },
    patient,
    "a",
    "provider_failed",
  ],
  ["so does any other failure", { a: [new Error("?")], b: [red] }, patient, "a", "provider_failed"],
  ["and silence", { a: [busy, hang], b: [red] }, { ...patient, timeoutMs: 50 }, "aa", "timeout"],
  ["an answer without a text is none", { a: [{ model: "m" }], b: [red] }, patient, "a", "result_invalid"],
  ["nor is one with half a token", { a: [{ ...red, usage: { inputTokens: 0.5 } }] }, {}, "a", "result_invalid"],
];
for (const [what, outcomes, settings, asked, end] of courses) {
  test(`of the providers, ${what}`, async () => {
    const { invoke, calls } = createPlatform(outcomes, settings);
    // Success and failure both become a string, so a call that ends the wrong way shows up in the
    // comparison below instead of passing unnoticed.
    const ended = await invoke(request).then(
      ({ providerId }) => providerId,
      ({ code, message, cause }) => {
        expect([message.includes("abc"), cause]).toEqual([false, undefined]);
        return code.replace("model_gateway_", "");
      },
    );
    expect([calls.join(""), ended]).toEqual([asked, end]);
  });
}

test("a busy provider gets some time, and as much as it asks for within limits", async () => {
  const waits = async (outcome: Error, settings: object) => {
    const start = performance.now();
    await createPlatform({ a: [outcome, outcome, red] }, { maxAttempts: 3, ...settings }).invoke(request);
    return performance.now() - start;
  };
  // The delay doubles, 40 * 1 and then 40 * 2, which makes 120 ms; the bound is a little lower to
  // allow for inexact timers.
  expect(await waits(busy, { retryBaseDelayMs: 40 })).toBeGreaterThan(115); // 40 and 80
  const asking = failing("OLLAMA_HTTP_ERROR", { status: 429, retryAfterMs: 3_600_000 });
  // The provider asks for an hour and gets the maximum, 40 ms, twice. The base delay is 0 here, so
  // a wait of some 80 ms can only come from its asking.
  expect(await waits(asking, { retryMaxDelayMs: 40 })).toBeGreaterThan(75);
});

test("a provider gets a copy of the input, which can't tell the server what to do", async () => {
  const contexts: ProviderCallContext[] = [];
  const invoke = (context: ProviderCallContext) => {
    contexts.push(context);
    return red;
  };
  const platform = createModelPlatformComposition({ providers: [{ id: "a", capabilities: ["ai.chat"], invoke }] });
  const part = { colours: ["red"] };
  // The same object twice is a repeat, not a cycle, and is allowed. A control's name is refused
  // only as a key, so "apiKey" passes as a value.
  const input = { one: part, other: part, timeout: "apiKey" };
  const asked = platform.invoke({ ...request, input });
  // This comes before the `await`: the copy must already exist when `invoke` hands back its
  // promise.
  part.colours.push("blue");
  await asked;
  expect(contexts[0]!.input).toEqual({ one: { colours: ["red"] }, other: { colours: ["red"] }, timeout: "apiKey" });

  const endless: unknown[] = [];
  endless.push(endless);
  // In turn: a control's name in another spelling and nested in a list, one with an underscore, a
  // number that JSON lacks, an object that isn't plain, and a list that contains itself.
  for (const refused of [[{ "Api-Key": "" }], { retry_policy: 1 }, { price: Number.NaN }, new Date(), endless]) {
    const outcome = platform.invoke({ ...request, input: refused });
    await expect(outcome).rejects.toMatchObject({ code: "model_gateway_request_invalid" });
  }
  // `stream` is forbidden as a key only when a stream is asked for.
  await expect(platform.stream({ ...request, input: { stream: 1 } })).rejects.toThrow("request is invalid");
  // The one context is from the admitted request above; none of the refused inputs got as far as
  // the provider.
  expect(contexts).toHaveLength(1);
});

test("a capability is had only through a profile that names it", async () => {
  const { invoke, calls } = createPlatform({ a: [red] });
  // The rows differ in where they fail: a capability outside the profile, an optional one that
  // nobody serves, a required one missing, and an id that is well formed but would be found on any
  // plain object by inheritance.
  const refused: [profileId: string, capability: string, code: string][] = [
    ["chat", "ai.vision", "model_gateway_capability_denied"],
    ["agent", "ai.tool_calls", "model_gateway_provider_unavailable"],
    ["seo", "ai.chat", "ai_profile_required_capability_unavailable"],
    ["constructor", "ai.chat", "ai_profile_not_found"],
  ];
  for (const [profileId, capability, code] of refused) {
    await expect(invoke({ ...request, profileId, capability })).rejects.toMatchObject({ code });
  }
  expect(calls).toEqual([]);
});

test("a result is lost when its cost can't be noted, or when it hasn't the form that its profile asks for", async () => {
  const recordUsage = () => Promise.reject(new Error("disk full"));
  // The provider has answered well, yet the caller gets nothing, since the gateway waits for the
  // record before it returns.
  const unrecorded = createPlatform({ a: [red] }, { recordUsage }).invoke(request);
  await expect(unrecorded).rejects.toMatchObject({ code: "model_gateway_usage_record_failed" });
  const structuredOutputs = { chat: { parse: (text: unknown) => JSON.parse(String(text)) } };
  // Each `invoke` takes the next outcome: "Red" isn't JSON and fails the validator, then "[1]" is
  // parsed and the list itself becomes the output.
  const { invoke } = createPlatform({ a: [red, { ...red, output: "[1]" }] }, { structuredOutputs });
  await expect(invoke(request)).rejects.toMatchObject({ code: "model_gateway_structured_output_invalid" });
  expect(await invoke(request)).toMatchObject({ output: [1] });
});

test("a stream comes from the first choice, whole or not at all", async () => {
  const streamed = { providerId: "a", model: "m", events: [{ data: "Red" }] };
  const { stream } = createPlatform({ a: [streamed], b: [red] });
  expect(await stream(request)).toEqual({ ...streamed, profileId: "chat", capability: "ai.chat" });
  // `red` has no events, the next answer names a provider that wasn't asked, and the last has two
  // events where one is allowed.
  const failures: [outcome: unknown, code: string][] = [
    [busy, "stream_failed"],
    [hang, "timeout"],
    [red, "stream_result_invalid"],
    [{ ...streamed, providerId: "b" }, "stream_result_invalid"],
    [{ ...streamed, events: [{ data: "a" }, { data: "b" }] }, "stream_result_invalid"],
  ];
  for (const [outcome, code] of failures) {
    // `patient` would allow three attempts, so the single "a" in the log shows that a stream isn't
    // retried even when the provider is busy.
    const platform = createPlatform({ a: [outcome] }, { ...patient, timeoutMs: 50, maxStreamEvents: 1 });
    await expect(platform.stream(request)).rejects.toMatchObject({ code: `model_gateway_${code}` });
    expect(platform.calls).toEqual(["a"]);
  }
});

/**
 * A description that is accepted as it stands, so that each entry below is refused for the one
 * thing it changes.
 */
const able = { id: "a", capabilities: ["ai.chat"], invoke: () => red };
/**
 * The numeric limits lie just outside the ranges in `readLimits`. The last entry's 40,000 ms would
 * do by itself, but exceeds the default maximum delay of 30,000.
 */
const refused: object[] = [
  {},
  { providers: [] },
  { providers: [able, able] },
  { providers: [{ ...able, endpoint: "" }] },
  { providers: [{ ...able, priority: 1001 }] },
  { providers: [{ ...able, capabilities: ["ai.chat", "ai.chat"] }] },
  { providers: [{ id: "a", capabilities: ["ai.chat"] }] },
  { providers: [able], profiles: {} },
  ...[{ timeoutMs: 0 }, { maxAttempts: 4 }, { maxProviderCandidates: 0 }, { maxStreamEvents: 10_001 }].map((limit) => ({
    providers: [able],
    ...limit,
  })),
  { providers: [able], retryBaseDelayMs: 40_000 },
];
test("what can't work isn't put together", () => {
  for (const options of refused) {
    expect(() => createModelPlatformComposition(options as ModelPlatformOptions)).toThrow(
      expect.objectContaining({ code: "model_platform_composition_invalid" }),
    );
  }
});
