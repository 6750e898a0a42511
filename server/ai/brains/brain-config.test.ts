import { expect, test } from "vitest";
import { normalizeBrainConfig } from "./brain-config.ts";

const local = "http://localhost:11434";
const configs: [what: string, settings: unknown, config: object][] = [
  ["no settings mean Ollama on this computer", null, { mode: "ollama", endpoint: local, model: "llama3" }],
  [
    "an address means a service",
    { aiEndpoint: " https://a/v1/ " },
    { mode: "api", endpoint: "https://a/v1", model: "" },
  ],
  ["so does a key", { aiApiKeySet: true }, { mode: "api", endpoint: "", apiKeySet: true }],
  [
    "who has chosen Ollama may have set it up as the service",
    { brainMode: "ollama", aiEndpoint: "http://nas:80", aiModel: "qwen" },
    { mode: "ollama", endpoint: "http://nas:80", model: "qwen" },
  ],
  [
    "another program thinks for itself",
    { agentBrainMode: " external-mcp ", aiEndpoint: "https://a/v1" },
    { mode: "external-mcp", endpoint: "", model: "", external: true },
  ],
  ["an Ollama without an address leaves the rules", { ollamaEndpoint: " " }, { mode: "local", endpoint: "" }],
];
for (const [what, settings, config] of configs) {
  test(what, () => {
    expect(normalizeBrainConfig(settings)).toMatchObject({ external: false, apiKeySet: false, ...config });
  });
}

test("the key itself is told to nobody, and an unknown mode is refused", () => {
  expect(JSON.stringify(normalizeBrainConfig({ aiApiKey: "secret" }))).not.toContain("secret");
  expect(() => normalizeBrainConfig({ brainMode: "Ollama" })).toThrow("Unsupported Agent brain mode: Ollama");
});
