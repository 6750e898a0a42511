import { textOrEmpty } from "../../../common/exact-record.ts";
import { orFail } from "../../../common/fixed-failures.ts";
import { type ChatMessage, type ChatOptions, cleanEndpoint, createLanguageModel } from "../llm.ts";
import {
  createHttpsProxyConnectTransport,
  type HttpsProxyTransport,
} from "../transports/https-proxy-connect-transport.ts";
import {
  createOpenAiCompatibleSseTransport,
  type SseTransport,
} from "../transports/openai-compatible-sse-transport.ts";
import { proxyAddress } from "../transports/proxy-address.ts";
import { BrainProviderError, createBrainProvider } from "./brain-provider.ts";

interface OpenAiCompatibleConfig {
  /** The address to which "/chat/completions" is added. */
  endpoint: string;
  model: string;
  apiKey?: string;
  /** An HTTP proxy, for completions. Streams can't take it. */
  proxyUrl?: string;
  httpsProxyTransport?: HttpsProxyTransport;
  sseTransport?: SseTransport;
}

const STREAM_TIMEOUT_MS = 30_000;

const failure = (kind: string, message: string, status?: number) =>
  new BrainProviderError(`OPENAI_COMPATIBLE_${kind}`, `OpenAI-compatible ${message}`, status);
const proxyInvalid = () => failure("PROXY_INVALID", "proxy configuration is invalid");
const endpointRequired = () => failure("ENDPOINT_REQUIRED", "endpoint is required");
const modelRequired = () => failure("MODEL_REQUIRED", "model is required");
const noProxyForStreams = () => failure("STREAM_PROXY_UNSUPPORTED", "stream proxy is unsupported");

/** A service that speaks as OpenAI's does, as a brain. Neither its key nor the proxy's password leaves it. */
export function createOpenAiCompatibleProvider({
  httpsProxyTransport = createHttpsProxyConnectTransport(),
  sseTransport = createOpenAiCompatibleSseTransport(),
  ...config
}: OpenAiCompatibleConfig) {
  const proxyUrl = config.proxyUrl ? orFail(proxyInvalid, () => proxyAddress(config.proxyUrl).href) : "";
  const endpoint = cleanEndpoint(config.endpoint);
  if (!endpoint) throw endpointRequired();
  const model = textOrEmpty(config.model).trim();
  if (!model) throw modelRequired();
  const apiKey = textOrEmpty(config.apiKey).trim();
  const { callLLM } = createLanguageModel(() => ({}));
  return createBrainProvider({
    id: "openai-compatible",
    kind: "api",
    metadata: { endpoint, model },
    complete,
    stream,
  });

  async function complete(messages: readonly ChatMessage[], options: ChatOptions) {
    const asked = options.model || model;
    const service = { provider: "openai-compatible", endpoint, model: asked, apiKey, proxyUrl, httpsProxyTransport };
    return { text: await callLLM(messages, { ...options, ...service }), model: asked };
  }

  async function stream(messages: readonly ChatMessage[], options: ChatOptions) {
    if (proxyUrl) throw noProxyForStreams();
    const question = messages.map(({ role, content }) => ({ role, content }));
    return orFail(streamFailure, () =>
      sseTransport.postSse({
        targetUrl: `${endpoint}/chat/completions`,
        headers: apiKey ? { Authorization: `Bearer ${apiKey}` } : {},
        body: JSON.stringify({ model: options.model || model, messages: question, stream: true }),
        timeoutMs: STREAM_TIMEOUT_MS,
      }),
    );
  }
}

function streamFailure(cause: unknown): BrainProviderError {
  const { code, status } = cause as { code?: string; status?: number };
  if (code === "SSE_TRANSPORT_HTTP_ERROR") return failure("HTTP_ERROR", `request failed with HTTP ${status}`, status);
  if (code === "SSE_TRANSPORT_TIMEOUT") return failure("TIMEOUT", "request timed out");
  return failure("STREAM_ERROR", "stream request failed");
}
