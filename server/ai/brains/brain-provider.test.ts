import { expect, test } from "vitest";
import { type BrainProviderDefinition, createBrainProvider } from "./brain-provider.ts";

const definition: BrainProviderDefinition = { id: " rules ", kind: "local", complete: async () => "Red" };
const question = [{ role: "user", content: "Which colour?" }];

test("an adapter may answer a text or more, and is told what was asked", async () => {
  const asked: unknown[] = [];
  const complete = async (...given: unknown[]) => {
    asked.push(given);
    return asked.length === 1 ? "Red" : { content: "Blue", usage: { totalTokens: 7 } };
  };
  const brain = createBrainProvider({ ...definition, complete });
  expect(await brain.complete(question)).toEqual({ text: "Red", providerId: "rules", model: "", toolCalls: [] });
  expect(await brain.complete(question, { model: "m" })).toEqual({
    text: "Blue",
    providerId: "rules",
    model: "m",
    finishReason: "",
    toolCalls: [],
    usage: { totalTokens: 7 },
  });
  expect(asked).toEqual([
    [question, {}],
    [question, { model: "m" }],
  ]);
  expect(await brain.healthCheck({ model: "m" })).toEqual({ ok: true, providerId: "rules", model: "m" });
});

test("a brain says what it can do", () => {
  const capabilitiesOf = (more: object) => createBrainProvider({ ...definition, ...more }).capabilities;
  const stream = async () => ({ events: [] });
  expect(capabilitiesOf({})).toEqual(["text"]);
  expect(capabilitiesOf({ capabilities: ["tool_calls", "tool_calls"] })).toEqual(["text", "tool_calls"]);
  expect(capabilitiesOf({ stream })).toEqual(["text", "stream"]);
});

const refusals: [more: object, code: string][] = [
  [{ id: "-a" }, "INVALID_PROVIDER_ID"],
  [{ id: "a".repeat(65) }, "INVALID_PROVIDER_ID"],
  [{ kind: "external-mcp" }, "INVALID_PROVIDER_KIND"],
  [{ capabilities: ["vision"] }, "INVALID_CAPABILITY"],
  [{ capabilities: ["stream"] }, "BRAIN_PROVIDER_STREAM_CONFIG_INVALID"],
  [{ maxStreamEvents: 0 }, "BRAIN_PROVIDER_STREAM_CONFIG_INVALID"],
];
for (const [more, code] of refusals) {
  test(`${JSON.stringify(more).slice(0, 40)} makes no brain`, () => {
    expect(() => createBrainProvider({ ...definition, ...more })).toThrow(expect.objectContaining({ code }));
  });
}

test("messages that nobody could answer aren't passed on", async () => {
  const brain = createBrainProvider({ ...definition, stream: async () => ({ events: [] }) });
  const refused: [messages: unknown[], message: string][] = [
    [[], "messages must be a non-empty array"],
    [[{ role: " ", content: "" }], "each message requires a role"],
    [[...question, { role: "user" }], "each message requires string or array content"],
  ];
  for (const [messages, message] of refused) {
    await expect(brain.complete(messages as typeof question)).rejects.toThrow(message);
    await expect(brain.stream(messages as typeof question)).rejects.toThrow(message);
  }
  await expect(createBrainProvider(definition).stream([])).rejects.toThrow("brain provider stream is unsupported");
});

test("a stream is taken only as a list of texts that isn't too long", async () => {
  const answers = (answer: unknown) =>
    createBrainProvider({ ...definition, maxStreamEvents: 1, stream: async () => answer }).stream(question);
  expect(await answers({ events: [{ data: "a" }] })).toEqual({
    providerId: "rules",
    model: "",
    events: [{ data: "a" }],
  });
  const refused = [null, { events: [{ data: 1 }] }, { events: [{ data: "a", id: "1" }] }, { events: [], usage: {} }];
  for (const answer of [...refused, { events: [{ data: "a" }, { data: "b" }] }]) {
    await expect(answers(answer)).rejects.toMatchObject({ code: "BRAIN_PROVIDER_STREAM_INVALID" });
  }
});
