import dns from "node:dns";
import { expect, onTestFinished, test, vi } from "vitest";
import { sendEndlessly } from "../../testing/outside-world.ts";
import { createScriptedModel } from "../../testing/scripted-model.ts";
import { serve } from "../../testing/served-app.ts";
import type { Settings } from "../core/config.ts";
import { createLanguageModel } from "./llm.ts";

const question = [{ role: "user", content: "Which colour?" }];
const local = "http://localhost:11434";

type Options = Parameters<ReturnType<typeof createLanguageModel>["resolveChatTransport"]>[0];
const transports: [what: string, settings: Settings, options: Options, transport: object][] = [
  ["no settings mean Ollama on this computer", {}, {}, { endpoint: local, model: "llama3", ollama: true }],
  [
    "a local server whose path is /v1 needs no key",
    { aiEndpoint: "http://127.0.0.1:11434/v1/ " },
    {},
    { endpoint: "http://127.0.0.1:11434/v1", apiKey: "", ollama: false, openAi: true },
  ],
  [
    "Ollama may run on another computer, and gets no key",
    { aiEndpoint: "http://nas:11434", aiApiKey: "key" },
    {},
    { apiKey: "", ollama: true, openAi: false },
  ],
  [
    "an address that only the settings know as Ollama's is one",
    { ollamaEndpoint: "https://ollama.example/", aiApiKey: "key" },
    {},
    { endpoint: "https://ollama.example", apiKey: "", ollama: true },
  ],
  [
    "who has chosen Ollama leaves an earlier service behind",
    {
      agentBrainMode: "ollama",
      aiEndpoint: "https://api.openai.com/v1",
      aiModel: "gpt",
      aiApiKey: "key",
      ollamaEndpoint: "http://nas:80",
      ollamaModel: "qwen",
    },
    {},
    { endpoint: "http://nas:80", model: "qwen", apiKey: "", ollama: true },
  ],
  [
    "a key makes it a service like OpenAI's",
    { aiEndpoint: "https://models.example", aiApiKey: "key" },
    {},
    { openAi: true },
  ],
  [
    "an empty key of the caller's hides the stored one",
    { aiApiKey: "key" },
    { endpoint: "https://a/v1", apiKey: "" },
    { apiKey: "" },
  ],
];
for (const [what, settings, options, transport] of transports) {
  test(what, () => {
    expect(createLanguageModel(() => settings).resolveChatTransport(options)).toMatchObject(transport);
  });
}

test("a chat is asked in the service's own form", async () => {
  const service = createScriptedModel();
  service.answers("Which colour?", "Red");
  const endpoint = await serve(service.app);
  const settings: Settings = { aiEndpoint: endpoint, aiModel: "m" };
  const { callLLM } = createLanguageModel(() => settings);
  expect(await callLLM(question, { temperature: 0, maxTokens: 80 })).toBe("Red");
  settings.aiEndpoint = `${endpoint}/v1`;
  settings.aiApiKey = "key";
  expect(await callLLM(question, { temperature: 0, maxTokens: 80 })).toBe("Red");
  expect(
    service.requests.map(({ url, headers, body }) => [url.replace(endpoint, ""), headers.authorization, body]),
  ).toEqual([
    ["/api/chat", undefined, { model: "m", messages: question, stream: false, options: { temperature: 0 } }],
    ["/v1/chat/completions", "Bearer key", { model: "m", messages: question, max_tokens: 80, temperature: 0 }],
  ]);
});

test("a text becomes a vector, in both forms", async () => {
  const service = createScriptedModel();
  service.embeds("dragon", [0.5, 1]);
  service.embeds("nothing", { status: 200, body: "{}" });
  const endpoint = await serve(service.app);
  const settings: Settings = { aiEndpoint: endpoint };
  const { getEmbedding } = createLanguageModel(() => settings);
  expect(await getEmbedding("Red dragon")).toEqual(new Float32Array([0.5, 1]));
  service.embeds("empty", []);
  for (const text of ["nothing", "empty"]) {
    await expect(getEmbedding(text), text).rejects.toThrow("No embedding in response");
  }
  settings.embeddingEndpoint = `${endpoint}/v1`;
  expect(await getEmbedding("Red dragon", { apiKey: "key" })).toEqual(new Float32Array([0.5, 1]));
  expect(service.requests.at(-1)!.headers.authorization).toBe("Bearer key");
});

type Reply = Parameters<ReturnType<typeof createScriptedModel>["answers"]>[1];
const prose = { status: 200, body: "<html>" };
const silence = new Promise<string>(() => {});
const compatible = { provider: "openai-compatible" };
const failures: [reply: Reply, path: string, options: object, failure: object][] = [
  [{ status: 500 }, "", {}, { code: "OLLAMA_HTTP_ERROR", status: 500, message: "Ollama request failed with HTTP 500" }],
  [{ status: 401 }, "/v1", {}, { code: "HTTP_ERROR", status: 401, message: "HTTP 401" }],
  [{ status: 429 }, "/v1", compatible, { code: "OPENAI_COMPATIBLE_HTTP_ERROR", status: 429 }],
  [prose, "", {}, { code: "OLLAMA_INVALID_RESPONSE" }],
  [prose, "/v1", {}, { message: "Invalid JSON response" }],
  [silence, "", { timeoutMs: 50 }, { code: "OLLAMA_TIMEOUT", message: "Ollama request timed out" }],
  [silence, "/v1", { timeoutMs: 50 }, { code: "LLM_TIMEOUT", message: "LLM request timed out" }],
];
test("a service that refuses, says something else or nothing at all fails in words of its own", async () => {
  const service = createScriptedModel();
  const endpoint = await serve(service.app);
  const { callLLM } = createLanguageModel(() => ({}));
  for (const [reply, path, options, failure] of failures) {
    service.answers("Which colour?", reply);
    const outcome = callLLM(question, { endpoint: endpoint + path, ...options }).catch((error) => error);
    expect(await outcome).toMatchObject(failure);
  }
});

test("a service that never stops answering is given up before it fills the memory", async () => {
  const aiEndpoint = await serve((_req, res) => sendEndlessly(res));
  const { callLLM, getEmbedding } = createLanguageModel(() => ({ aiEndpoint }));
  for (const ask of [() => callLLM(question), () => getEmbedding("Red dragon")]) {
    await expect(ask()).rejects.toMatchObject({ code: "RESPONSE_TOO_LARGE" });
  }
});

test("a server that doesn't run is named, however many addresses its host has", async () => {
  const addresses = ["127.0.0.1", "127.0.0.2"].map((address) => ({ address, family: 4 }));
  const answerBoth = (_host: string, _options: object, answer: (error: null, found: object[]) => void) =>
    answer(null, addresses);
  const lookup = vi.spyOn(dns, "lookup").mockImplementation(answerBoth as typeof dns.lookup);
  onTestFinished(() => lookup.mockRestore());
  const { callLLM } = createLanguageModel(() => ({ aiEndpoint: "http://localhost:9" }));
  await expect(callLLM(question)).rejects.toThrow("connect ECONNREFUSED 127.0.0.1:9");
});

test("a service is reached through the caller's proxy, with its tunnel when the service has a certificate", async () => {
  const service = createScriptedModel();
  service.answers("Which colour?", "Red");
  const proxyUrl = (await serve(service.app)).replace("//", "//me:p%40ss@");
  const { callLLM } = createLanguageModel(() => ({}));
  const ask = (endpoint: string, more = {}) => callLLM(question, { ...compatible, endpoint, proxyUrl, ...more });
  expect(await ask("http://models.example/v1")).toBe("Red");
  expect(service.requests[0]).toMatchObject({
    url: "http://models.example/v1/chat/completions",
    headers: { host: "models.example", "proxy-authorization": `Basic ${btoa("me:p@ss")}` },
  });

  const postJson = vi.fn().mockResolvedValueOnce(JSON.stringify({ choices: [{ message: { content: "Blue" } }] }));
  expect(await ask("https://models.example/v1", { httpsProxyTransport: { postJson } })).toBe("Blue");
  postJson.mockRejectedValueOnce({ code: "HTTPS_PROXY_TARGET_REJECTED", status: 403 });
  const refused = ask("HTTPS://models.example/v1", { httpsProxyTransport: { postJson } });
  await expect(refused).rejects.toMatchObject({ code: "OPENAI_COMPATIBLE_HTTP_ERROR", status: 403 });
  await expect(ask("https://models.example/v1")).rejects.toMatchObject({ code: "OPENAI_COMPATIBLE_PROXY_ERROR" });
});
