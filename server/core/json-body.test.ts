import { once } from "node:events";
import { Agent, type IncomingMessage, request } from "node:http";
import { json, text } from "node:stream/consumers";
import { beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import { Failure } from "../../common/failure.ts";
import { serveRoutes } from "../../testing/served-app.ts";
import { sentFile } from "./sent-file.ts";

const FORM = { "Content-Type": "application/x-www-form-urlencoded" }; // what curl sends by itself
const NAME = '{"name":"Dragon"}';
const code = "unsupported_media_type";
const message = expect.stringContaining("Content-Type: application/json");
const refusal = { error: message, code };

const requests: [what: string, headers: Record<string, string>, body: string, answer: unknown][] = [
  ["JSON", { "Content-Type": "application/json; charset=utf-8" }, NAME, { name: "Dragon" }],
  ["JSON as a form", FORM, NAME, refusal],
  ["JSON of another kind", { "Content-Type": "application/vnd.api+json" }, NAME, refusal],
  ["JSON without a type and a length", { "Transfer-Encoding": "chunked" }, NAME, refusal],
  ["nothing", {}, "", {}],
  ["an empty form", { ...FORM, "Content-Length": "0" }, "", {}],
  ["nothing of unknown length", { ...FORM, "Transfer-Encoding": "chunked" }, "", {}],
];
for (const [what, headers, body, answer] of requests) {
  test(`a request that holds ${what} is ${answer === refusal ? "refused" : "read"}`, async () => {
    const address = await serveRoutes((app) => app.post("/", (req, res) => void res.json(req.body)));
    const response = await send(address, headers, body);
    expect([response.statusCode, await json(response)]).toEqual([answer === refusal ? 415 : 200, answer]);
  });
}

test("the versioned API refuses in its own form", async () => {
  const address = await serveRoutes(() => {});
  const answer = await json(await send(`${address}/api/v1/tasks`, FORM, NAME));
  expect(answer).toEqual({ contractVersion: "plivora.error.v1", error: { code, message } });
});

test("a package is left to its route as it is", async () => {
  const path = "/api/product-pack/upload";
  const address = await serveRoutes((app) => app.post(path, async (req, res) => void res.end(await text(req))));
  expect(await text(await send(address + path, { "Content-Type": "application/octet-stream" }, "PK"))).toBe("PK");
});

describe("when a route gives up amid a file", () => {
  const path = "/api/product-pack/upload";
  const headers = { "Content-Type": "application/octet-stream" };
  const refuse = () =>
    serveRoutes((app) => {
      app.post(path, async (req) => {
        for await (const _piece of sentFile(req)) throw new Failure(507, "The disk is full.");
      });
    });

  /** The rest is taken for a second only, which a busy machine may need for an answer. */
  beforeEach(() => {
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    return () => void vi.useRealTimers();
  });

  test("its connection still serves the next request", async () => {
    const address = await refuse();
    const agent = new Agent({ keepAlive: true, maxSockets: 1 });
    onTestFinished(() => agent.destroy());
    for (let round = 0; round < 2; round++) {
      const answer = await send(address + path, headers, "x".repeat(500_000), agent);
      expect([answer.statusCode, await json(answer)]).toEqual([507, { error: "The disk is full." }]);
    }
  });

  test("nobody has to send the rest of a large one", async () => {
    const upload = request((await refuse()) + path, { method: "POST", headers });
    upload.on("error", () => {}); // what is still being sent finds no reader
    const sending = setInterval(() => upload.write("more"), 50);
    onTestFinished(() => clearInterval(sending));
    const [answer] = (await once(upload, "response")) as [IncomingMessage];
    expect(answer.statusCode).toBe(507);
    const left = once(answer.socket, "close");
    vi.advanceTimersByTime(1000);
    await left;
  });
});

function send(address: string, headers: Record<string, string>, body: string, agent?: Agent) {
  return new Promise<IncomingMessage>((done, fail) => {
    request(address, { method: "POST", headers, agent }, done).on("error", fail).end(body);
  });
}
