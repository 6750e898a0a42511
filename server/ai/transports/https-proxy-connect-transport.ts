/*
 * Posts JSON to an HTTPS service through an HTTP proxy and answers the text of the body.
 * `postJson` checks the request and opens one socket to the proxy, which three steps then use in
 * turn: `openTunnel` asks for a CONNECT tunnel, `secure` starts TLS inside it, and `exchange`
 * sends the POST and reads the answer. Their order matters, since each builds on what the one
 * before left on the socket. A single time limit covers all three, and the socket is destroyed
 * however they end.
 */
import { once } from "node:events";
import { connect, isIP, type Socket } from "node:net";
import tls, { type TLSSocket } from "node:tls";
import { byteLength, type Check, exactRecord, wholeNumber } from "../../../common/exact-record.ts";
import { fixedFailures, orFail } from "../../../common/fixed-failures.ts";
import { copyPlain } from "../../../common/plain-copy.ts";
import { readBody } from "../../core/outbound-request.ts";
import { OUT_OF_TIME, withinTime } from "../within-time.ts";
import { headLength, readHttpAnswer, statusOf } from "./http-answer.ts";
import { loginAt, proxyAddress } from "./proxy-address.ts";
import { headersAmong, targetAddress, timeLimit } from "./request-parts.ts";

interface TunnelledRequest {
  targetUrl: string;
  proxyUrl: string;
  headers?: Readonly<Record<string, string>>;
  body: unknown;
  /** For all of it. */
  timeoutMs: number;
  maxResponseBytes?: number;
}

export interface HttpsProxyTransport {
  /** Answers the text of the target's answer. */
  postJson(request: TunnelledRequest): Promise<string>;
}

/**
 * Bounds the proxy's head, and is also the room that `exchange` grants the target's head on top of
 * its body.
 */
const MAX_HEAD_BYTES = 16_384;
const MAX_DEPTH = 200;

const failures = fixedFailures("HTTPS_PROXY", {
  REQUEST_INVALID: "HTTPS proxy request is invalid.",
  TIMEOUT: "HTTPS proxy request timed out.",
  TRANSPORT_ERROR: "HTTPS proxy transport failed.",
  TLS_ERROR: "HTTPS proxy TLS negotiation failed.",
  CONNECT_INVALID: "HTTPS proxy CONNECT response is invalid.",
  CONNECT_REJECTED: "HTTPS proxy CONNECT request was rejected.",
  RESPONSE_TOO_LARGE: "HTTPS target response exceeds the size limit.",
  TARGET_INVALID: "HTTPS target response is invalid.",
  TARGET_REJECTED: "HTTPS target request was rejected.",
});

const json: Check<unknown> = (value) => copyPlain(value, { maxDepth: MAX_DEPTH, allowsRepeats: true });
const readRequest = exactRecord(
  { targetUrl: targetAddress("https:"), proxyUrl: proxyAddress, body: json, timeoutMs: timeLimit },
  {
    headers: headersAmong("accept", "authorization", "user-agent", "x-request-id"),
    maxResponseBytes: wholeNumber(1, 16_777_216),
  },
);
type CheckedRequest = ReturnType<typeof readRequest>;

/**
 * Reaches services behind HTTPS through an HTTP proxy. The proxy sees no more than the service's name, and nothing is sent
 * before the service has shown its certificate.
 */
export function createHttpsProxyConnectTransport(): HttpsProxyTransport {
  return Object.freeze({ postJson });
}

async function postJson(given: TunnelledRequest): Promise<string> {
  const request = orFail(failures.REQUEST_INVALID, () => readRequest(given));
  const { hostname, port } = request.proxyUrl;
  // A URL drops port 80 as the default of its scheme, hence the fallback. The empty listener keeps
  // a socket error from being thrown as an uncaught exception; whoever is reading the socket at
  // that time still gets it as a rejection.
  const tunnel = connect({ host: plainHost(hostname), port: Number(port || 80) }).on("error", () => {});
  try {
    const answer = await withinTime(request.timeoutMs, async () => {
      await openTunnel(tunnel, request);
      const secured = await orFail(failures.TLS_ERROR, () => secure(tunnel, request.targetUrl));
      return exchange(secured, request);
    });
    // The symbol can't be mistaken for an answer, not even for an empty text.
    if (answer === OUT_OF_TIME) throw failures.TIMEOUT();
    return answer;
  } finally {
    // After a timeout the work is still going on, and this takes its connection away.
    tunnel.destroy();
  }
}

/**
 * A target `a` without a port is asked for as `a:443`. An IPv6 host keeps its brackets here,
 * because the port follows it.
 */
async function openTunnel(proxy: Socket, { targetUrl, proxyUrl }: CheckedRequest): Promise<void> {
  const target = `${targetUrl.hostname}:${targetUrl.port || 443}`;
  proxy.write(headOf(`CONNECT ${target}`, { Host: target, ...loginAt(proxyUrl) }));
  const answer = await orFail(failures.TRANSPORT_ERROR, () => readHead(proxy));
  // Comes before the status, because `readHead` also answers when it has given up on finding the
  // end of the head.
  if (answer.length > MAX_HEAD_BYTES) throw failures.CONNECT_INVALID();
  if (statusOf(answer) !== 200) throw failures.CONNECT_REJECTED();
}

/** Answers as soon as the head is there, or too long. What came after it can be read again. */
async function readHead(proxy: Socket): Promise<Buffer> {
  let answer = Buffer.alloc(0);
  // Leaving the loop would otherwise destroy the socket, which TLS still needs.
  for await (const piece of proxy.iterator({ destroyOnReturn: false })) {
    answer = Buffer.concat([answer, piece]);
    if (answer.length > MAX_HEAD_BYTES) return answer;
    const length = headLength(answer);
    if (length < 0) continue;
    // If 120 bytes have come and the head takes 100, the other 20 go back to be read by TLS.
    proxy.unshift(answer.subarray(length));
    return answer.subarray(0, length);
  }
  // The promise never settles, so the timer in `withinTime` decides the race and the caller gets
  // TIMEOUT.
  return new Promise(() => {}); // a proxy that hangs up without a word counts as a silent one: it may only be busy
}

async function secure(tunnel: Socket, { hostname }: URL): Promise<TLSSocket> {
  const host = plainHost(hostname);
  // TLS takes only names as a server name, not IP addresses; for an address the certificate is
  // checked against `host`.
  const servername = isIP(host) ? undefined : host;
  const secured = tls.connect({ socket: tunnel, host, servername, rejectUnauthorized: true }).on("error", () => {});
  // Rejects if an error comes first, which `postJson` turns into TLS_ERROR.
  await once(secured, "secureConnect");
  return secured;
}

async function exchange(service: TLSSocket, request: CheckedRequest): Promise<string> {
  const { targetUrl, headers, maxResponseBytes = 1_048_576 } = request;
  const content = JSON.stringify(request.body);
  // The caller's headers come last but replace none of these: `readRequest` admits four names, and
  // none of them is set here.
  const head = headOf(`POST ${targetUrl.pathname}${targetUrl.search}`, {
    Host: targetUrl.host,
    "Content-Type": "application/json",
    "Content-Length": byteLength(content),
    Connection: "close",
    ...headers,
  });
  service.write(head + content);
  // The limit is for head and body together, by default 1,048,576 + 16,384 = 1,064,960 bytes. A
  // short head leaves room for too long a body, so the body is measured again below.
  const answer = await orFail(readingFailure, () => readBody(service, maxResponseBytes + MAX_HEAD_BYTES));
  const { status, body } = orFail(failures.TARGET_INVALID, () => readHttpAnswer(answer));
  if (body.length > maxResponseBytes) throw failures.RESPONSE_TOO_LARGE();
  if (status < 200 || status > 299) throw Object.assign(failures.TARGET_REJECTED(), { status });
  return body.toString();
}

/**
 * Keeps apart the one failure of `readBody` that tells of size; whatever else goes wrong while
 * reading counts as a broken transport.
 */
function readingFailure(cause: unknown): Error {
  const { code } = cause as NodeJS.ErrnoException;
  return code === "RESPONSE_TOO_LARGE" ? failures.RESPONSE_TOO_LARGE() : failures.TRANSPORT_ERROR();
}

/**
 * The two empty strings at the end become the blank line that closes a head. Nothing is escaped,
 * so values must come without line breaks, which `headersAmong` sees to for the caller's.
 */
function headOf(request: string, headers: Readonly<Record<string, string | number>>): string {
  const lines = Object.entries(headers).map(([name, value]) => `${name}: ${value}`);
  return [`${request} HTTP/1.1`, ...lines, "", ""].join("\r\n");
}

/** Addresses write an IPv6 host in brackets, which belong to nothing else. */
function plainHost(hostname: string): string {
  // `[::1]` becomes `::1`, the form that `connect` and `isIP` take; a name stays as it is.
  return hostname.replace(/^\[|\]$/g, "");
}
