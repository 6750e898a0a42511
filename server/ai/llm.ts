import { textOrEmpty } from "../../common/exact-record.ts";
import { Failure } from "../../common/failure.ts";
import type { Settings } from "../core/config.ts";
import { type ModelRequest, type ModelRoute, type ModelService, parseAnswer, postToModel } from "./model-request.ts";

export interface ChatMessage {
  role: string;
  /** A list where it holds more than text. */
  content: string | readonly unknown[];
}

/** What a caller wants otherwise than the settings say. */
interface ModelOptions extends Pick<ModelRoute, "timeoutMs"> {
  endpoint?: string;
  model?: string;
  /** In a chat, an empty one stands for none; elsewhere for the stored one. */
  apiKey?: string;
  /** "ollama" or "openai-compatible". */
  provider?: string;
}

export interface ChatOptions extends ModelOptions, ModelRoute {
  maxTokens?: number;
  temperature?: number;
}

interface ChatTransport {
  endpoint: string;
  model: string;
  apiKey: string;
  /** Whether the endpoint is an Ollama server. */
  ollama: boolean;
  /** Whether it is asked in the way of OpenAI's own service, else as Ollama is. */
  openAi: boolean;
}

/** Answers what the model says; that may be nothing. */
export type CallLLM = (messages: readonly ChatMessage[], options?: ChatOptions) => Promise<string>;
export type LanguageModel = ReturnType<typeof createLanguageModel>;

export const LOCAL_OLLAMA = "http://localhost:11434";
const OPENAI_DOMAIN = "openai.com";

/**
 * The way to the language model that the user has chosen. The settings are read for each call, so a change holds at once.
 * Nothing is streamed, and nothing is tried twice.
 */
export function createLanguageModel(readConfig: () => Settings) {
  return { callLLM, getEmbedding, resolveChatTransport };

  async function callLLM(messages: readonly ChatMessage[], options: ChatOptions = {}): Promise<string> {
    const transport = resolveChatTransport(options);
    const { maxTokens, temperature = 0.7, timeoutMs, provider } = options;
    const request = chatRequest(transport, messages, { maxTokens: maxTokens || 1024, temperature });
    const service = serviceOf(transport, provider);
    const answer = await postToModel(request, service, service === "openai-compatible" ? options : { timeoutMs });
    return replyIn(parseAnswer(answer, service));
  }

  async function getEmbedding(text: string, options: ModelOptions = {}): Promise<Float32Array> {
    const settings = readConfig();
    const { embeddingEndpoint, ollamaEndpoint, aiEndpoint, embeddingModel, embeddingApiKey } = settings;
    const endpoint = cleanEndpoint(
      options.endpoint || embeddingEndpoint || ollamaEndpoint || aiEndpoint || LOCAL_OLLAMA,
    );
    const model = options.model || embeddingModel || "nomic-embed-text";
    const isOllama = isOllamaEndpoint(endpoint, settings, explicitProvider(settings, options));
    // Other programs may name another endpoint, but don't get the user's key for it.
    const isForStoredKey = !embeddingEndpoint || endpoint === cleanEndpoint(embeddingEndpoint);
    const apiKey = isOllama ? "" : textOrEmpty(options.apiKey || (isForStoredKey && embeddingApiKey));
    const openAi = !isOllama && (endpoint.includes(OPENAI_DOMAIN) || endpoint.includes("/v1") || apiKey !== "");
    const request = openAi
      ? { url: `${endpoint}/embeddings`, headers: bearer(apiKey), body: { model, input: text } }
      : { url: `${endpoint}/api/embeddings`, headers: {}, body: { model, prompt: text } };
    const answer = JSON.parse(
      await postToModel(request, openAi ? "openai" : "ollama", { timeoutMs: options.timeoutMs }),
    );
    const { embedding } = Object(openAi ? answer?.data?.[0] : answer);
    if (!Array.isArray(embedding) || embedding.length === 0) throw new Failure(500, "No embedding in response");
    return Float32Array.from(embedding);
  }

  /** Which model is asked, where, and how. */
  function resolveChatTransport(options: ModelOptions = {}): ChatTransport {
    const settings = readConfig();
    const { aiEndpoint, aiModel, aiApiKey, ollamaModel, ollamaApiKey } = settings;
    const ollamaEndpoint = cleanEndpoint(settings.ollamaEndpoint);
    const provider = explicitProvider(settings, options);
    const isChosen = provider === "ollama"; // then its own settings come first
    const endpoint = cleanEndpoint(
      options.endpoint || (isChosen && ollamaEndpoint) || aiEndpoint || ollamaEndpoint || LOCAL_OLLAMA,
    );
    const model = textOrEmpty(options.model || (isChosen && ollamaModel) || aiModel || ollamaModel || "llama3");
    const ollama = isOllamaEndpoint(endpoint, settings, provider);
    const apiKey = ollama ? "" : textOrEmpty("apiKey" in options ? options.apiKey : aiApiKey || ollamaApiKey);
    const hasSign = [OPENAI_DOMAIN, "deepseek", "/v1"].some((sign) => endpoint.includes(sign));
    const openAi = !ollama && (provider === "openai-compatible" || hasSign || apiKey !== "");
    return { endpoint, model, apiKey, ollama, openAi };
  }
}

/** A chat in the form that the service understands. */
export function chatRequest(
  { endpoint, model, apiKey, openAi }: ChatTransport,
  messages: readonly ChatMessage[],
  { maxTokens, temperature }: Pick<ChatOptions, "maxTokens" | "temperature">,
): ModelRequest {
  if (openAi) {
    const body = { model, messages, max_tokens: maxTokens, temperature };
    return { url: `${endpoint}/chat/completions`, headers: bearer(apiKey), body };
  }
  return {
    url: `${endpoint}/api/chat`,
    headers: {},
    body: { model, messages, stream: false, options: { temperature } },
  };
}

/** What the model says in the answer of either form; empty when it says nothing. */
export function replyIn(answer: unknown): string {
  const { message, choices } = Object(answer);
  return textOrEmpty((message ?? choices?.[0]?.message)?.content);
}

function serviceOf({ ollama, openAi }: ChatTransport, provider?: string): ModelService {
  if (openAi) return provider === "openai-compatible" ? provider : "openai";
  return ollama ? "ollama" : "unknown";
}

/** What somebody has chosen outright, if anything. */
function explicitProvider({ agentBrainMode, brainMode }: Settings, { provider }: ModelOptions): unknown {
  return provider || agentBrainMode || brainMode;
}

/** Without a provider, the address tells. */
function isOllamaEndpoint(endpoint: string, settings: Settings, provider: unknown): boolean {
  if (provider) return provider === "ollama";
  if (endpoint && endpoint === cleanEndpoint(settings.ollamaEndpoint)) return true;
  if (!URL.canParse(endpoint)) return false;
  const { port, hostname, pathname } = new URL(endpoint);
  if (/^\/v1(\/|$)/.test(pathname)) return false;
  const isLocal = ["localhost", "127.0.0.1", "[::1]"].includes(hostname);
  return port === "11434" || (isLocal && !pathname.startsWith("/v1"));
}

function bearer(apiKey: string): Record<string, string> {
  return apiKey ? { Authorization: `Bearer ${apiKey}` } : {};
}

/** An endpoint to which a path can be added. */
export function cleanEndpoint(endpoint: unknown): string {
  return textOrEmpty(endpoint).trim().replace(/\/$/, "");
}
