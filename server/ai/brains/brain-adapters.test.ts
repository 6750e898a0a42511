import { expect, test } from "vitest";
import { createScriptedModel } from "../../../testing/scripted-model.ts";
import { serve } from "../../../testing/served-app.ts";
import { createOllamaProvider } from "./ollama-provider.ts";
import { createOpenAiCompatibleProvider } from "./openai-compatible-provider.ts";

const question = [{ role: "user", content: "Which colour?" }];

test("Ollama is asked in its own way, and tells how it is", async () => {
  const model = createScriptedModel(["llama3:latest"]);
  model.answers("Which colour?", "Red");
  const endpoint = await serve(model.app);
  const brain = createOllamaProvider({ endpoint: `${endpoint}/` });
  expect(await brain.complete(question)).toMatchObject({ text: "Red", providerId: "ollama", model: "" });
  expect(model.requests).toMatchObject([{ url: `${endpoint}/api/chat`, body: { model: "llama3", stream: false } }]);
  expect(await brain.healthCheck()).toEqual({
    ok: true,
    providerId: "ollama",
    model: "llama3",
    modelAvailable: true,
    models: ["llama3:latest"],
  });
  const other = createOllamaProvider({ endpoint, model: "llama" });
  expect(await other.healthCheck()).toMatchObject({ ok: true, modelAvailable: false });
});

test("an Ollama that isn't well says why", async () => {
  const failures: [answer: Parameters<typeof serve>[0], code: string, timeoutMs?: number][] = [
    [(_req, res) => res.writeHead(404).end(), "OLLAMA_HTTP_ERROR"],
    [(_req, res) => res.end("<html>"), "OLLAMA_INVALID_RESPONSE"],
    [() => {}, "OLLAMA_TIMEOUT", 50],
    [(req) => req.socket.destroy(), "OLLAMA_UNAVAILABLE"],
  ];
  for (const [answer, code, timeoutMs] of failures) {
    const brain = createOllamaProvider({ endpoint: await serve(answer) });
    expect(await brain.healthCheck({ timeoutMs })).toMatchObject({ ok: false, model: "llama3", code });
  }
});

test("a service like OpenAI's is asked, and streams", async () => {
  const model = createScriptedModel();
  model.answers("Which colour?", "Dark red");
  const endpoint = `${await serve(model.app)}/v1`;
  const brain = createOpenAiCompatibleProvider({ endpoint, model: "m", apiKey: " key " });
  expect(await brain.complete(question)).toMatchObject({ text: "Dark red", model: "m", usage: {} });
  const named = question.map((message) => ({ ...message, name: "me" }));
  const { events } = await brain.stream(named, { model: "other" });
  const pieces = events.slice(0, -1).map(({ data }) => JSON.parse(data).choices[0].delta.content);
  expect([pieces, events.at(-1)]).toEqual([["Dark ", "red"], { data: "[DONE]" }]);
  expect(model.requests.map(({ headers }) => headers.authorization)).toEqual(["Bearer key", "Bearer key"]);
  expect(model.requests[1]!.body).toEqual({ model: "other", messages: question, stream: true });
  expect([brain.metadata, brain.capabilities]).toEqual([{ endpoint, model: "m" }, ["text", "stream"]]);

  model.answers("Which colour?", { status: 429 });
  const busy = { code: "OPENAI_COMPATIBLE_HTTP_ERROR", status: 429 };
  await expect(brain.complete(question)).rejects.toMatchObject(busy);
  await expect(brain.stream(question)).rejects.toMatchObject(busy);
});

test("a service that can't be reached as it is set up makes no brain, and none streams through a proxy", async () => {
  const service = { endpoint: "https://models.example/v1", model: "m" };
  const refused: [config: object, code: string][] = [
    [{ endpoint: "", proxyUrl: "https://127.0.0.1" }, "PROXY_INVALID"],
    [{ proxyUrl: " " }, "PROXY_INVALID"],
    [{ proxyUrl: "http://me:100%@127.0.0.1" }, "PROXY_INVALID"],
    [{ endpoint: " " }, "ENDPOINT_REQUIRED"],
    [{ model: " " }, "MODEL_REQUIRED"],
  ];
  for (const [config, code] of refused) {
    expect(() => createOpenAiCompatibleProvider({ ...service, ...config })).toThrow(
      expect.objectContaining({ code: `OPENAI_COMPATIBLE_${code}` }),
    );
  }
  const proxied = createOpenAiCompatibleProvider({ ...service, proxyUrl: "http://me:secret@127.0.0.1:8888" });
  expect(JSON.stringify(proxied)).not.toContain("secret");
  await expect(proxied.stream(question)).rejects.toThrow("OpenAI-compatible stream proxy is unsupported");
});
