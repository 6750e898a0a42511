import { createServer, type IncomingHttpHeaders } from "node:http";
import { type AddressInfo, connect } from "node:net";
import { join } from "node:path";
import { inspect } from "node:util";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createTestFolder } from "../../testing/folders.ts";
import { sendEndlessly } from "../../testing/outside-world.ts";
import { serve } from "../../testing/served-app.ts";
import { downloadFile } from "./download-helper.ts";
import { createOutboundHttp } from "./outbound-http.ts";

beforeEach(() => {
  vi.stubEnv("HTTPS_PROXY", "");
  vi.stubEnv("HTTP_PROXY", "");
  return () => void vi.unstubAllEnvs();
});

const CREDENTIALS = {
  Authorization: "Bearer key",
  cookie: "session",
  "X-Api-Key": "key",
  "proxy-authorization": "key",
};

/** A site that sends every request on until the path is used up: "/near/far" stays here once, then leaves for `far`. */
async function serveRedirects(far = "") {
  const seen: { method?: string; headers: IncomingHttpHeaders }[] = [];
  const address = await serve((req, res) => {
    const [, step, ...rest] = req.url!.split("/");
    seen.push({ method: req.method, headers: req.headers });
    if (!step) res.end("arrived");
    else res.writeHead(307, { Location: `${step === "far" ? far : ""}/${rest.join("/")}` }).end();
  });
  return { address, seen };
}

const senders = {
  httpGet: (url: string) => createOutboundHttp(() => ({})).httpGet(url, { headers: CREDENTIALS }),
  httpPost: (url: string) => createOutboundHttp(() => ({})).httpPost(url, "{}", CREDENTIALS),
  downloadFile: (url: string) => downloadFile(url, join(createTestFolder(), "file"), { headers: CREDENTIALS }),
};

for (const [name, send] of Object.entries(senders)) {
  test(`${name} keeps the caller's credentials on its site, and drops them when a redirect leaves it`, async () => {
    const other = await serveRedirects();
    const site = await serveRedirects(other.address);
    await send(`${site.address}/near/far/near`);
    const credentialsIn = ({ headers }: { headers: IncomingHttpHeaders }) =>
      Object.keys(CREDENTIALS).filter((header) => header.toLowerCase() in headers).length;
    expect(site.seen.map(credentialsIn)).toEqual([4, 4]);
    expect(other.seen.map(credentialsIn)).toEqual([0, 0]);
  });
}

test("a get follows six redirects, a post four with its method and body", async () => {
  const { address, seen } = await serveRedirects();
  const { httpGet, httpPost } = createOutboundHttp(() => ({}));
  expect((await httpGet(address + "/near".repeat(6))).body.toString()).toBe("arrived");
  await expect(httpGet(address + "/near".repeat(7))).rejects.toThrow("Too many redirects");
  seen.length = 0;
  expect(await httpPost(address + "/near".repeat(4), "{}")).toEqual({ status: 200, body: "arrived" });
  expect(seen.map(({ method }) => method)).toEqual(Array(5).fill("POST"));
  await expect(httpPost(address + "/near".repeat(5), "{}")).rejects.toThrow("Too many redirects");
  await expect(httpGet("no address")).rejects.toThrow("Invalid URL");
});

test("an answer without an end is given up before it fills the memory", async () => {
  const address = await serve((_req, res) => sendEndlessly(res));
  const { httpGet, httpPost } = createOutboundHttp(() => ({}));
  for (const ask of [() => httpGet(address), () => httpPost(address, "{}")]) {
    await expect(ask()).rejects.toThrow("Response too large");
  }
});

test("a proxy that can't be used is refused without its password", async () => {
  const { httpGet } = createOutboundHttp(() => ({ proxy: "http://user:hidden@:80" }));
  const shown = await httpGet("http://example.com").catch(inspect);
  expect(shown).toContain("Invalid URL");
  expect(shown).not.toContain("hidden");
});

test("an answer with 50 kB of headers is accepted", async () => {
  const address = await serve((_req, res) => res.setHeader("X-Large", "x".repeat(50_000)).end());
  const { headers } = await createOutboundHttp(() => ({})).httpGet(address);
  expect(headers["x-large"]).toHaveLength(50_000);
});

test("a request goes through the proxy of the moment, except to the domains that are reached directly", async () => {
  const site = await serveRedirects();
  const tunnels: string[] = [];
  const proxy = createServer().on("connect", (req, socket) => {
    tunnels.push(req.url!);
    const target = connect(Number(req.url!.split(":")[1]), "127.0.0.1", () => {
      socket.write("HTTP/1.1 200 OK\r\n\r\n");
      target.pipe(socket).pipe(target);
    });
  });
  await new Promise<void>((done) => proxy.listen(0, "127.0.0.1", done));
  onTestFinished(() => void proxy.close());
  const settings = { proxy: "" };
  const { getAgent, httpGet } = createOutboundHttp(() => settings);

  await httpGet(site.address);
  expect(tunnels).toEqual([]);
  settings.proxy = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  expect((await httpGet(site.address)).body.toString()).toBe("arrived");
  expect(tunnels).toEqual([new URL(site.address).host]);

  expect(getAgent("https://api.MakerWorld.com.cn/designs")).toBeUndefined();
  expect(getAgent("https://notmakerworld.com.cn/")).toBeDefined();
  settings.proxy = "";
  vi.stubEnv("HTTP_PROXY", "http://proxy.example");
  expect(getAgent("https://example.com/")).toBeDefined();
});
