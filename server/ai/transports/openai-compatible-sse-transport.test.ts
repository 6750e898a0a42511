/*
 * Runs the transport against small services that `serve` sets up from a handler, one for each
 * case. The first test follows a whole exchange, the table goes through the ways in which a
 * service can fail, and the last test covers requests that are refused before anything is sent.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import { setTimeout as wait } from "node:timers/promises";
import { expect, test } from "vitest";
import { breakOff } from "../../../testing/outside-world.ts";
import { serve } from "../../../testing/served-app.ts";
import { createOpenAiCompatibleSseTransport } from "./openai-compatible-sse-transport.ts";

const { postSse } = createOpenAiCompatibleSseTransport();
/**
 * Each test spreads this and overrides only what its case is about.
 */
const request = { body: '{"stream":true}', timeoutMs: 30_000 };
/**
 * The capitals and the parameter show that the content type is compared without regard to case and
 * may carry a charset.
 */
const stream = (res: ServerResponse) => res.setHeader("Content-Type", "Text/Event-Stream; charset=utf-8");

test("Chinese letters that are cut between two packets arrive whole", async () => {
  const asked: Partial<IncomingMessage>[] = [];
  const targetUrl = await serve(async (req, res) => {
    asked.push(req);
    // `data: ` takes 6 bytes and the first letter 3 more, so a cut after 8 leaves one byte of it
    // for the second packet.
    const events = Buffer.from("data: 深红\n\ndata: [DONE]\n\n");
    stream(res).write(events.subarray(0, 8)); // in the midst of the first letter
    // Without the pause both parts could arrive as one piece, and the cut would go untested.
    await wait(50);
    res.end(events.subarray(8));
  });
  const headers = { Authorization: "Bearer key" };
  const { events } = await postSse({ ...request, targetUrl: `${targetUrl}/chat?a=1`, headers });
  expect(events).toEqual([{ data: "深红" }, { data: "[DONE]" }]);
  const sent = { authorization: "Bearer key", accept: "text/event-stream", "content-type": "application/json" };
  expect(asked).toMatchObject([{ method: "POST", url: "/chat?a=1", headers: sent }]);
});

/**
 * `more` overrides parts of the request, for failures that need a tighter limit to show. Only the
 * fields named in `failure` are compared.
 */
const failures: [what: string, answer: (res: ServerResponse) => unknown, failure: object, more?: object][] = [
  ["refuses", (res) => res.writeHead(429).end(), { code: "SSE_TRANSPORT_HTTP_ERROR", status: 429 }],
  ["sends elsewhere", (res) => res.writeHead(302, { Location: "/" }).end(), { status: 302 }],
  ["answers no stream", (res) => res.end("{}"), { code: "SSE_TRANSPORT_CONTENT_TYPE_INVALID" }],
  ["stops within an event", (res) => stream(res).end("data: a\n"), { code: "SSE_TRANSPORT_TRUNCATED" }],
  ["breaks off", (res) => breakOff(stream(res), "data: a\n\n"), { code: "SSE_TRANSPORT_SOCKET_ERROR" }],
  ["sends other fields", (res) => stream(res).end("event: a\n\n"), { code: "SSE_TRANSPORT_PARSER_ERROR" }],
  [
    "says too much",
    (res) => stream(res).end("data: a\n\ndata: b\n\n"),
    { code: "SSE_TRANSPORT_RESOURCE_LIMIT" },
    { parserBounds: { maxEvents: 1 } },
  ],
  ["says nothing", () => {}, { code: "SSE_TRANSPORT_TIMEOUT" }, { timeoutMs: 50 }],
  ["falls silent", (res) => stream(res).write("data: a\n\n"), { code: "SSE_TRANSPORT_TIMEOUT" }, { timeoutMs: 50 }],
];
for (const [what, answer, failure, more] of failures) {
  test(`a service that ${what} is a failure`, async () => {
    const targetUrl = await serve((_req, res) => void answer(res));
    await expect(postSse({ ...request, targetUrl, ...more })).rejects.toMatchObject(failure);
  });
}

test("a request that nobody may send isn't sent", async () => {
  // The last case passes the transport's own checks, which forbid only line breaks in a header; it
  // is Node that refuses the letter, hence the other code.
  const refused: [part: object, code: string][] = [
    [{ targetUrl: "ftp://127.0.0.1" }, "REQUEST_INVALID"],
    [{ targetUrl: "http://127.0.0.1/#a" }, "REQUEST_INVALID"],
    [{ body: "{" }, "REQUEST_INVALID"],
    [{ headers: { Cookie: "a=1" } }, "REQUEST_INVALID"],
    [{ headers: { Authorization: "a", authorization: "b" } }, "REQUEST_INVALID"],
    [{ parserBounds: { maxEvents: 0 } }, "PARSER_ERROR"],
    [{ headers: { Authorization: "Bearer 红" } }, "REQUEST_ERROR"],
  ];
  for (const [part, code] of refused) {
    // No service is started for these, so the expected codes have to come from the checks and not
    // from an answer.
    const outcome = postSse({ ...request, targetUrl: "http://127.0.0.1:9", ...part });
    await expect(outcome).rejects.toMatchObject({ code: `SSE_TRANSPORT_${code}` });
  }
});
