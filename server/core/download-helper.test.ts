import { once } from "node:events";
import { readdirSync, readFileSync } from "node:fs";
import type { RequestListener } from "node:http";
import { type AddressInfo, createServer, type Socket } from "node:net";
import { join } from "node:path";
import { HttpsProxyAgent } from "https-proxy-agent";
import { expect, onTestFinished, test, vi } from "vitest";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { serve } from "../../testing/served-app.ts";
import { type DownloadOptions, downloadFile } from "./download-helper.ts";

const failures: { name: string; answer: RequestListener; options?: DownloadOptions; error: object }[] = [
  {
    name: "a missing file",
    answer: (_req, res) => res.writeHead(404).end("no such file"),
    options: { retries: 2 },
    error: { message: "HTTP 404", status: 404 },
  },
  {
    name: "a file beyond the limit",
    answer: (_req, res) => res.end("x".repeat(2000)),
    options: { maxBytes: 1000 },
    error: { code: "DOWNLOAD_TOO_LARGE", message: "Download exceeds the 1000 byte limit." },
  },
  {
    name: "an answer that is cut off",
    answer: (_req, res) => res.writeHead(200, { "Content-Length": 100 }).write("part", () => res.destroy()),
    error: { code: "DOWNLOAD_ABORTED" },
  },
  {
    name: "an answer that falls silent",
    answer: (_req, res) => res.write("part"),
    options: { timeoutMs: 50 },
    error: { message: "Download timeout" },
  },
  {
    name: "a redirect to a refused address",
    answer: (_req, res) => res.writeHead(302, { Location: "/private" }).end(),
    options: {
      validateUrl: (url) => {
        if (url.endsWith("/private")) throw new Error("refused");
      },
    },
    error: { message: "refused" },
  },
];

for (const { name, answer, options, error } of failures) {
  test(`${name} fails the download at once and leaves the earlier file alone`, async () => {
    const listener = vi.fn(answer);
    const address = await serve(listener);
    const folder = createTestFolder();
    const path = putFile(join(folder, "model.stl"), "earlier");
    await expect(downloadFile(address, path, options)).rejects.toMatchObject(error);
    expect(listener.mock.calls.length).toBeLessThan(2); // a busy machine may use up a short time before the request arrives
    expect(readdirSync(folder)).toEqual(["model.stl"]);
    expect(readFileSync(path, "utf8")).toBe("earlier");
  });
}

test("a server error is tried again after a while, with a warning that tells no secrets", async () => {
  let requests = 0;
  const address = await serve((_req, res) => {
    requests += 1;
    res.writeHead(requests < 3 ? 503 : 200).end("model");
  });
  const path = join(createTestFolder(), "model.stl");
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const warned = vi.spyOn(console, "warn").mockImplementation(() => queueMicrotask(() => vi.advanceTimersByTime(4000)));
  onTestFinished(() => {
    vi.useRealTimers();
    warned.mockRestore();
  });
  await downloadFile(`${address.replace("//", "//user:secret@")}/model?token=secret#secret`, path, { retries: 2 });
  expect(readFileSync(path, "utf8")).toBe("model");
  expect(warned.mock.calls.flat()).toEqual([
    expect.stringMatching(
      /^\[download\] 失败 \(HTTP 503\) — (1\.[5-9]|2\.[0-5])s 后重试: http:\/\/127\.0\.0\.1:\d+\/model$/,
    ),
    expect.stringMatching(/ — (3\.\d|4\.0)s /),
  ]);
});

test("a proxy that never answers doesn't hold a download forever", async () => {
  const sockets: Socket[] = [];
  const proxy = createServer((socket) => void sockets.push(socket));
  await once(proxy.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => {
    proxy.close();
    for (const socket of sockets) socket.destroy();
  });
  const { port } = proxy.address() as AddressInfo;
  const agent = new HttpsProxyAgent(`http://127.0.0.1:${port}`);
  const path = join(createTestFolder(), "model.stl");
  await expect(downloadFile("https://example.com/", path, { agent, timeoutMs: 50 })).rejects.toThrow(
    "Download timeout",
  );
});
