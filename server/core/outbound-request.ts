import http, { type Agent, type IncomingMessage, type OutgoingHttpHeaders } from "node:http";
import https from "node:https";
import type { LookupFunction } from "node:net";
import type { Readable } from "node:stream";

/** Some sites send very large headers; the limit only takes effect when it is given with each request. */
const MAX_RESPONSE_HEADER_BYTES = 65_536;
/** What is read whole is a document. A service that never stops answering would otherwise fill the memory. */
const MAX_DOCUMENT_BYTES = 64 * 1024 * 1024;
const REDIRECTS = new Set([301, 302, 303, 307, 308]);
const CREDENTIAL_HEADERS = new Set(["authorization", "proxy-authorization", "cookie", "x-api-key"]);

interface OutboundRequest {
  method: string;
  /** The address's own unless told otherwise: a proxy for plain HTTP is sent the whole address of the target. */
  path?: string;
  headers: OutgoingHttpHeaders;
  body?: Buffer;
  /** The proxy's client for an address, or nothing for a direct connection. */
  agentFor: (url: string) => Agent | undefined;
  /** Finds the addresses of a host that is connected to directly, and may refuse them. */
  lookup?: LookupFunction;
  /** How long nothing may happen on the line. */
  timeoutMs: number;
  timeoutMessage: string;
  /** Ends the request and the reading of its answer. */
  signal?: AbortSignal;
}

interface FollowingRequest extends OutboundRequest {
  maxRedirects: number;
  /** Throws to refuse an address; asked for the first one and for every redirect. */
  validateUrl?: (url: string) => void | Promise<void>;
}

/** Nothing happened on the line for as long as the request allows. */
export class RequestTimeout extends Error {}

/** Sends the request, follows its redirects, and answers the final response with its body still unread. */
export async function sendFollowingRedirects(address: string, request: FollowingRequest): Promise<IncomingMessage> {
  let url = parseUrl(address);
  let headers = request.headers;
  for (let redirects = 0; redirects <= request.maxRedirects; redirects++) {
    await request.validateUrl?.(url.href);
    const response = await sendOnce(url, { ...request, headers });
    const { location } = response.headers;
    if (!location || !REDIRECTS.has(response.statusCode!)) return response;
    drain(response);
    const target = parseUrl(location, url);
    if (target.origin !== url.origin) headers = withoutCredentials(headers);
    url = target;
  }
  throw new Error("Too many redirects");
}

/** The whole body of a response, or all that comes on a connection; what is larger than `maxBytes` is given up. */
export async function readBody(response: Readable, maxBytes = MAX_DOCUMENT_BYTES): Promise<Buffer> {
  const chunks: Buffer[] = [];
  let bytes = 0;
  for await (const chunk of response) {
    bytes += chunk.length;
    if (bytes > maxBytes) throw Object.assign(new Error("Response too large"), { code: "RESPONSE_TOO_LARGE" });
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

/** Reads a response that nobody needs, so that its connection becomes free. */
export function drain(response: IncomingMessage): void {
  response.on("error", () => {}).resume();
}

/** Sends the request and answers the response, a redirect like any other, with its body still unread. */
export function sendOnce(url: URL, options: OutboundRequest) {
  const {
    method,
    path = url.pathname + url.search,
    headers,
    body,
    agentFor,
    lookup,
    timeoutMs,
    timeoutMessage,
    signal,
  } = options;
  signal?.throwIfAborted();
  return new Promise<IncomingMessage>((resolve, reject) => {
    const { request: open } = url.protocol === "https:" ? https : http;
    const agent = agentFor(url.href);
    const request = open(url, {
      method,
      path,
      headers,
      // A proxy is often on this computer itself. And a connection that somebody else has left open was never checked.
      ...(lookup && !agent ? { agent: false, lookup } : { agent }),
      timeout: timeoutMs,
      maxHeaderSize: MAX_RESPONSE_HEADER_BYTES,
    });
    let answered: IncomingMessage | undefined;
    // The request's own time-out starts with its connection, which a silent proxy never gives.
    const connecting = setTimeout(giveUp, timeoutMs);
    const stop = () => end(signal!.reason);
    signal?.addEventListener("abort", stop);
    request.once("close", () => signal?.removeEventListener("abort", stop));
    request.once("socket", () => clearTimeout(connecting));
    request.once("close", () => clearTimeout(connecting));
    request.on("timeout", giveUp);
    // A host with several addresses fails with an error for each of them, and a common one without a message.
    request.on("error", (error) => reject(error instanceof AggregateError ? error.errors[0] : error));
    request.once("response", (response) => {
      answered = response;
      resolve(response);
    });
    request.end(body);

    function giveUp() {
      end(new RequestTimeout(timeoutMessage));
    }

    function end(error: Error) {
      (answered ?? request).destroy(error);
      reject(error); // a request that still waits for its proxy reports nothing when it is destroyed
    }
  });
}

function parseUrl(address: string, base?: URL): URL {
  try {
    return new URL(address, base);
  } catch {
    throw new Error("Invalid URL");
  }
}

/** What was meant for one site must not reach the next. */
function withoutCredentials(headers: OutgoingHttpHeaders): OutgoingHttpHeaders {
  return Object.fromEntries(Object.entries(headers).filter(([name]) => !CREDENTIAL_HEADERS.has(name.toLowerCase())));
}
