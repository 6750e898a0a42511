import type { RequestListener } from "node:http";
import { text } from "node:stream/consumers";
import { expect, test } from "vitest";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { serve } from "../../testing/served-app.ts";
import { createLocalApi } from "./local-api.ts";

async function openApi(listener: RequestListener) {
  return createLocalApi({ port: Number(new URL(await serve(listener)).port), writeToken: "secret" });
}

test("a request shows the token and sends its record; without one the body is empty", async () => {
  const { localApiJson } = await openApi(async (req, res) => {
    const { "x-local-token": token, "content-length": length } = req.headers;
    res.end(JSON.stringify({ method: req.method, token, length, body: await text(req) }));
  });
  const sent = { method: "POST", token: "secret", length: "14", body: '{"name":"灯"}' };
  expect(await localApiJson("POST", "/a", { name: "灯" })).toEqual(sent);
  expect(await localApiJson("GET", "/a")).toEqual({ method: "GET", token: "secret", length: "0", body: "" });
});

const answers: [status: number, body: string, outcome: object][] = [
  [200, "", { value: {} }],
  [404, "{}", { message: "Local import service failed (404).", code: "LOCAL_IMPORT_SERVICE_ERROR", status: 404 }],
  [409, '{"error":"Busy.","code":"BUSY","detail":1}', { message: "Busy.", code: "BUSY", detail: 1 }],
  [500, "<html>", { message: "Local import service returned invalid JSON (500)." }],
];
for (const [status, body, outcome] of answers) {
  test(`an answer of ${status} ${body} is told as what it is`, async () => {
    const { localApiJson } = await openApi((_req, res) => void res.writeHead(status).end(body));
    const told = await localApiJson("GET", "/").then(
      (value) => ({ value }),
      (error) => ({ ...error, message: error.message }),
    );
    expect(told).toMatchObject(outcome);
  });
}

test("a silent server ends a request by time or by its caller, unless it waits for ever", async () => {
  const { localApiJson } = await openApi((req, res) => void (req.url === "/late" && setTimeout(() => res.end(), 60)));
  await expect(localApiJson("GET", "/", null, { timeoutMs: 20 })).rejects.toThrow("Local import service timed out.");
  expect(await localApiJson("GET", "/late", null, { timeoutMs: 0 })).toEqual({});
  for (const signal of [AbortSignal.abort(), AbortSignal.timeout(20)]) {
    await expect(localApiJson("GET", "/", null, { signal })).rejects.toMatchObject({ code: "IMPORT_CANCELLED" });
  }
});

test("an upload sends the file as it is and tells how far it is", async () => {
  const { localApiUploadFile } = await openApi(async (req, res) => {
    res.end(JSON.stringify({ length: (await text(req)).length, type: req.headers["content-type"] }));
  });
  const file = putFile(`${createTestFolder()}/pack.zip`, "x".repeat(1_500_000));
  const percents: number[] = [];
  const answer = await localApiUploadFile("/", file, 1_500_000, {
    onProgress: ({ percent }) => percents.push(percent),
  });
  expect(answer).toEqual({ length: 1_500_000, type: "application/octet-stream" });
  expect(percents).toEqual([70, 99]);
  await expect(localApiUploadFile("/", `${file}.gone`, 1)).rejects.toMatchObject({ code: "ENOENT" });
  const signal = AbortSignal.abort();
  await expect(localApiUploadFile("/", file, 1_500_000, { signal })).rejects.toThrow("Import was cancelled.");
});

test("an upload of a file that has shrunk or grown ends, and the server takes no part for the whole", async () => {
  const received: string[] = [];
  const { localApiUploadFile } = await openApi((req) => {
    text(req).then(
      (body) => received.push(body),
      () => {}, // it was broken off
    );
  });
  const file = putFile(`${createTestFolder()}/pack.zip`, "changed");
  for (const size of [8, 6]) {
    await expect(localApiUploadFile("/", file, size)).rejects.toMatchObject({ code: "PRODUCTPACK_SOURCE_CHANGED" });
  }
  expect(received).toEqual([]);
});
