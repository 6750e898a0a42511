/*
 * Posts a JSON request to a language model's service and answers the reply's raw text; turning
 * that into a value is a second step, taken with `parseAnswer`. An HTTPS service behind a proxy is
 * reached through the tunnel transport, everything else by an ordinary request. Either way a
 * refusal, a time-out or a broken connection ends as a `Failure` worded from the table for that
 * service. The gateway's `busyOrFail` looks for some of those codes and the status, so changing
 * them changes what is retried.
 */
import { Failure } from "../../common/failure.ts";
import { RequestTimeout, readBody, sendOnce } from "../core/outbound-request.ts";
import type { HttpsProxyTransport } from "./transports/https-proxy-connect-transport.ts";
import { loginAt } from "./transports/proxy-address.ts";

/** Which service is asked; that decides how its failures are worded. */
export type ModelService = keyof typeof FAILURES;

export interface ModelRequest {
  url: string;
  headers: Readonly<Record<string, string>>;
  body: object;
}

/** How a request travels. */
export interface ModelRoute {
  /** How long nothing may happen on the line. */
  timeoutMs?: number;
  /** An HTTP proxy. Services behind HTTPS are reached through its tunnel. */
  proxyUrl?: string;
  httpsProxyTransport?: HttpsProxyTransport;
}

type Wording = readonly [code: string | undefined, message: string];

/**
 * Neither code is one that the gateway's `busyOrFail` knows, so a failure that carries them counts
 * there as final.
 */
const UNNAMED = {
  refused: ["HTTP_ERROR", "HTTP"],
  silent: ["LLM_TIMEOUT", "LLM request timed out"],
} as const;
const OLLAMA_UNREADABLE = ["OLLAMA_INVALID_RESPONSE", "Ollama returned an invalid JSON response"] as const;

/**
 * The refusals end in "HTTP" because `toFailure` appends the status: "Ollama request failed with
 * HTTP 503". `satisfies` checks the shape but keeps the keys, from which `ModelService` is made.
 */
const FAILURES = {
  ollama: {
    refused: ["OLLAMA_HTTP_ERROR", "Ollama request failed with HTTP"],
    silent: ["OLLAMA_TIMEOUT", "Ollama request timed out"],
    unreadable: OLLAMA_UNREADABLE,
  },
  "openai-compatible": {
    refused: ["OPENAI_COMPATIBLE_HTTP_ERROR", "OpenAI-compatible request failed with HTTP"],
    silent: ["OPENAI_COMPATIBLE_TIMEOUT", "OpenAI-compatible request timed out"],
    unreadable: ["OPENAI_COMPATIBLE_INVALID_RESPONSE", "OpenAI-compatible provider returned an invalid JSON response"],
  },
  openai: { ...UNNAMED, unreadable: [undefined, "Invalid JSON response"] },
  /** Asked as Ollama is, for want of a sign that it is anything else. */
  unknown: { ...UNNAMED, unreadable: OLLAMA_UNREADABLE },
} satisfies Record<string, Record<"refused" | "silent" | "unreadable", Wording>>;

const USUAL_TIMEOUT_MS = 30_000;
const MAX_TUNNEL_BYTES = 1024 * 1024;

/**
 * `Failure` is given 500 whatever the service said; the service's own status goes on `status`,
 * which is undefined when there was none.
 */
const toFailure = ([code, message]: Wording, status?: number) =>
  Object.assign(new Failure(500, status ? `${message} ${status}` : message, { code }), { status });
const proxyFailed = () => toFailure(["OPENAI_COMPATIBLE_PROXY_ERROR", "OpenAI-compatible proxy request failed"]);

/** Sends one request to a model's service, and answers the text that comes back. */
export function postToModel(request: ModelRequest, service: ModelService, route: ModelRoute = {}): Promise<string> {
  return route.proxyUrl && isBehindTls(request.url)
    ? postThroughTunnel(request, service, route)
    : postInTheOpen(request, service, route);
}

/** By its text alone, "HTTPS://" would take the key to the proxy in the clear. */
function isBehindTls(url: string): boolean {
  // An address that can't be parsed counts as open, so `postInTheOpen` throws on it inside its
  // `try` and reports it as a `Failure`.
  return URL.canParse(url) && new URL(url).protocol === "https:";
}

export function parseAnswer(text: string, service: ModelService): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw toFailure(FAILURES[service].unreadable);
  }
}

async function postInTheOpen(request: ModelRequest, service: ModelService, route: ModelRoute): Promise<string> {
  // `Content-Length` counts bytes, not characters: "é" is one character but two bytes, hence the
  // buffer.
  const body = Buffer.from(JSON.stringify(request.body));
  try {
    const target = new URL(request.url);
    const proxy = route.proxyUrl ? new URL(route.proxyUrl) : null;
    // A proxy gets the connection and, as the path, the target's whole address, while `Host` still
    // names the target. Being spread last, these headers win over the caller's of the same
    // spelling.
    const response = await sendOnce(proxy ? new URL(`http://${proxy.host}`) : target, {
      method: "POST",
      path: proxy ? target.href : undefined,
      headers: {
        "Content-Type": "application/json",
        "Content-Length": body.length,
        ...request.headers,
        ...(proxy && { Host: target.host, ...loginAt(proxy) }),
      },
      body,
      agentFor: () => undefined,
      timeoutMs: route.timeoutMs ?? USUAL_TIMEOUT_MS,
      timeoutMessage: "Request timeout",
    });
    const text = (await readBody(response)).toString();
    if (response.statusCode! >= 400) throw toFailure(FAILURES[service].refused, response.statusCode);
    return text;
  } catch (error) {
    // A refusal thrown above must pass unchanged. The time-out is tested before the proxy, so a
    // slow answer through a proxy still counts as the service's silence.
    if (error instanceof Failure) throw error;
    if (error instanceof RequestTimeout) throw toFailure(FAILURES[service].silent);
    if (route.proxyUrl) throw proxyFailed();
    const { code, message } = error as NodeJS.ErrnoException; // such as that nobody listens there
    throw toFailure([code, message]);
  }
}

async function postThroughTunnel(request: ModelRequest, service: ModelService, route: ModelRoute): Promise<string> {
  const { timeoutMs = USUAL_TIMEOUT_MS, proxyUrl = "", httpsProxyTransport } = route;
  // Falling back to `postInTheOpen` would send the request for an HTTPS service to the proxy
  // unencrypted, headers and all.
  if (!httpsProxyTransport) throw proxyFailed();
  try {
    // Without `await`, a rejection would get past the `catch` below.
    return await httpsProxyTransport.postJson({
      targetUrl: request.url,
      proxyUrl,
      headers: Object.freeze({ ...request.headers }),
      body: request.body,
      timeoutMs,
      maxResponseBytes: MAX_TUNNEL_BYTES,
    });
  } catch (error) {
    const { code, status } = error as { code?: string; status?: number };
    if (code === "HTTPS_PROXY_TARGET_REJECTED" && status) throw toFailure(FAILURES[service].refused, status);
    if (code === "HTTPS_PROXY_TIMEOUT") throw toFailure(FAILURES[service].silent);
    throw proxyFailed();
  }
}
