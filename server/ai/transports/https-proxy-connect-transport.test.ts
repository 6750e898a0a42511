import { once } from "node:events";
import { type AddressInfo, createServer, type Socket } from "node:net";
import tls from "node:tls";
import { afterAll, expect, test } from "vitest";
import { afterUse } from "../../../testing/after-use.ts";
import { createCertificateAuthority, trustAuthority } from "../../../testing/certificates.ts";
import { startProxy } from "../../../testing/proxy.ts";
import { createHttpsProxyConnectTransport } from "./https-proxy-connect-transport.ts";

const authority = createCertificateAuthority();
const { key } = authority;
const cert = authority.certifyHost("localhost");
afterAll(trustAuthority(authority));
const realProxy = await startProxy();

const { postJson } = createHttpsProxyConnectTransport();
const request = {
  proxyUrl: realProxy,
  headers: { Authorization: "Bearer key" },
  body: { 颜色: "红" },
  timeoutMs: 30_000,
};
const ANSWER = "HTTP/1.1 200 OK\r\nSet-Cookie: a=1\r\nSet-Cookie: b=2\r\n\r\n深红";

test("a service is reached through a real proxy that asks for a password", async () => {
  const service = await startService({ key, cert }, ANSWER);
  expect(await postJson({ ...request, targetUrl: `${service.url}/chat?a=1` })).toBe("深红");
  const [head, body] = service.received().split("\r\n\r\n");
  expect(head!.split("\r\n")).toEqual([
    "POST /chat?a=1 HTTP/1.1",
    `Host: ${new URL(service.url).host}`,
    "Content-Type: application/json",
    "Content-Length: 16",
    "Connection: close",
    "authorization: Bearer key",
  ]);
  expect(JSON.parse(body!)).toEqual(request.body);

  const stranger = realProxy.replace("secret", "guessed");
  await expect(postJson({ ...request, proxyUrl: stranger, targetUrl: service.url })).rejects.toMatchObject({
    code: "HTTPS_PROXY_CONNECT_REJECTED",
  });
});

const somebodyElse = createCertificateAuthority();
const impostors = {
  "a certificate for another host": { key, cert: authority.certifyHost("other.example") },
  "a certificate that nobody trusts": { key: somebodyElse.key, cert: somebodyElse.certifyHost("localhost") },
};
for (const [what, certificate] of Object.entries(impostors)) {
  test(`a service with ${what} is sent nothing`, async () => {
    const service = await startService(certificate, ANSWER);
    await expect(postJson({ ...request, targetUrl: service.url })).rejects.toMatchObject({
      code: "HTTPS_PROXY_TLS_ERROR",
      message: "HTTPS proxy TLS negotiation failed.",
    });
    await service.untilLeft();
    expect(service.received()).toBe("");
  });
}

const answers: [what: string, answer: string, failure: object][] = [
  ["refuses", "HTTP/1.1 429 Busy\r\nContent-Length: 2\r\n\r\n{}", { code: "HTTPS_PROXY_TARGET_REJECTED", status: 429 }],
  ["breaks off", "HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\n{}", { code: "HTTPS_PROXY_TARGET_INVALID" }],
  ["says too much", `HTTP/1.1 200 OK\r\n\r\n${"a".repeat(11)}`, { code: "HTTPS_PROXY_RESPONSE_TOO_LARGE" }],
  ["never stops", `HTTP/1.1 200 OK\r\n\r\n${"a".repeat(99_999)}`, { code: "HTTPS_PROXY_RESPONSE_TOO_LARGE" }],
];
for (const [what, answer, failure] of answers) {
  test(`a service that ${what} is a failure`, async () => {
    const { url: targetUrl } = await startService({ key, cert }, answer);
    await expect(postJson({ ...request, targetUrl, maxResponseBytes: 10 })).rejects.toMatchObject(failure);
  });
}

const proxies: [what: string, answer: (socket: Socket) => void, code: string][] = [
  ["opens no tunnel", (socket) => socket.write("HTTP/1.1 204 No Content\r\n\r\n"), "CONNECT_REJECTED"],
  ["talks without end", (socket) => socket.write("HTTP/1.1 200 OK\r\n".repeat(1_000)), "CONNECT_INVALID"],
  ["says nothing", () => {}, "TIMEOUT"],
  ["hangs up", (socket) => socket.end(), "TIMEOUT"],
  ["breaks the line", (socket) => socket.resetAndDestroy(), "TRANSPORT_ERROR"],
  ["speaks no TLS behind its tunnel", (socket) => socket.write("HTTP/1.1 200 OK\r\n\r\nHello"), "TLS_ERROR"],
];
for (const [what, answer, code] of proxies) {
  test(`a proxy that ${what} is a failure`, async () => {
    const asked: string[] = [];
    const port = await listen(
      createServer((socket) => {
        socket.on("error", () => {});
        socket.once("data", (head) => {
          asked.push(String(head));
          answer(socket);
        });
      }),
    );
    const proxyUrl = `http://me:p%40ss@127.0.0.1:${port}`;
    const isSilent = code === "TIMEOUT";
    const timeoutMs = isSilent ? 100 : 30_000;
    const outcome = postJson({ ...request, proxyUrl, targetUrl: "https://models.example/v1", timeoutMs });
    await expect(outcome).rejects.toMatchObject({ code: `HTTPS_PROXY_${code}` });
    if (isSilent) return;
    const login = `Proxy-Authorization: Basic ${btoa("me:p@ss")}`;
    const head = ["CONNECT models.example:443 HTTP/1.1", "Host: models.example:443", login, "", ""];
    expect(asked).toEqual([head.join("\r\n")]);
  });
}

const endless: unknown[] = [];
endless.push(endless);
const refusals = {
  "an address without TLS": { targetUrl: "http://models.example" },
  "a password in the address": { targetUrl: "https://me:secret@models.example" },
  "a proxy behind TLS": { proxyUrl: "https://127.0.0.1" },
  "a proxy with a path": { proxyUrl: "http://127.0.0.1/proxy" },
  "a proxy with half a letter in its password": { proxyUrl: "http://me:100%@127.0.0.1" },
  "another header": { headers: { Cookie: "a=1" } },
  "a header that begins another": { headers: { Accept: "a\r\nCookie: a=1" } },
  "a body without end": { body: endless },
  "no time at all": { timeoutMs: 0 },
};
for (const [what, part] of Object.entries(refusals)) {
  test(`a request with ${what} isn't sent`, async () => {
    const outcome = postJson({ ...request, targetUrl: "https://models.example", ...part });
    await expect(outcome).rejects.toMatchObject({ code: "HTTPS_PROXY_REQUEST_INVALID" });
  });
}

/** Answers whatever is asked with the same bytes. */
async function startService(certificate: tls.TlsOptions, answer: string) {
  let received = "";
  const left: Promise<unknown>[] = [];
  const service = tls.createServer(certificate, (socket) => {
    socket.on("error", () => {});
    socket.once("data", (data) => {
      received += data;
      socket.end(answer);
    });
  });
  service.on("connection", (socket: Socket) => left.push(once(socket, "close")));
  const url = `https://localhost:${await listen(service)}`;
  return { url, received: () => received, untilLeft: () => Promise.all(left) };
}

async function listen(server: ReturnType<typeof createServer>): Promise<number> {
  await once(server.listen(0, "127.0.0.1"), "listening");
  afterUse(() => void server.close());
  return (server.address() as AddressInfo).port;
}
