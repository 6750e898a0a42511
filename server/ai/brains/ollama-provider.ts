import { textOrEmpty } from "../../../common/exact-record.ts";
import { type ChatOptions, cleanEndpoint, createLanguageModel, LOCAL_OLLAMA } from "../llm.ts";
import { createBrainProvider } from "./brain-provider.ts";

/** Each may stand under the name that the settings give it. */
interface OllamaConfig {
  endpoint?: string;
  ollamaEndpoint?: string;
  aiEndpoint?: string;
  model?: string;
  ollamaModel?: string;
  aiModel?: string;
}

const HEALTH_TIMEOUT_MS = 5_000;

/** A local Ollama server as a brain. Its health tells whether it runs, and whether it has the model. */
export function createOllamaProvider(config: OllamaConfig = {}) {
  const endpoint = cleanEndpoint(config.endpoint || config.ollamaEndpoint || config.aiEndpoint || LOCAL_OLLAMA);
  const model = textOrEmpty(config.model || config.ollamaModel || config.aiModel).trim() || "llama3";
  const { callLLM } = createLanguageModel(() => ({}));
  return createBrainProvider({
    id: "ollama",
    kind: "ollama",
    capabilities: ["text", "health_check"],
    metadata: { endpoint, model, local: true },
    complete: (messages, options) =>
      callLLM(messages, { ...options, provider: "ollama", endpoint, model: options.model || model }),
    healthCheck,
  });

  async function healthCheck({ timeoutMs = HEALTH_TIMEOUT_MS }: ChatOptions) {
    const ill = (code: string, error: string) => ({ ok: false, model, code, error });
    const signal = AbortSignal.timeout(timeoutMs);
    const response = await fetch(`${endpoint}/api/tags`, { signal }).catch(() => null);
    if (!response && signal.aborted) return ill("OLLAMA_TIMEOUT", "Ollama health check timed out");
    if (!response) return ill("OLLAMA_UNAVAILABLE", "Ollama health check unavailable");
    if (!response.ok) {
      await response.body?.cancel();
      return ill("OLLAMA_HTTP_ERROR", `Ollama health check failed with HTTP ${response.status}`);
    }
    const answer = await response.json().catch(() => undefined);
    if (answer === undefined) return ill("OLLAMA_INVALID_RESPONSE", "Ollama returned an invalid JSON response");
    const models = namesIn(answer);
    const modelAvailable = models.some((name) => name === model || name.startsWith(`${model}:`));
    return { ok: true, model, modelAvailable, models };
  }
}

function namesIn(answer: unknown): string[] {
  const { models } = Object(answer);
  if (!Array.isArray(models)) return [];
  return models.map((listed) => textOrEmpty(Object(listed).name).trim()).filter((name) => name !== "");
}
