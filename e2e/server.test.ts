/*
 * Starts the program as a process of its own and tests it from outside: how it starts and stops,
 * how it shares its library, which requests it refuses, and who may do what with which credential.
 * Requests that `fetch` wouldn't send as written, such as ones with two Host headers or a climbing
 * path, go through `ask`; the others use `fetch` or `askJson`. Some tests also open the database
 * file directly, to hold a lock or to read the job queue. Tests that need special conditions start
 * their own program, while the two `describe` blocks share one each.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { gzipSync } from "node:zlib";
import Database from "better-sqlite3";
import express from "express";
import { afterAll, beforeAll, describe, expect, test, vi } from "vitest";
import { createRequestLog } from "../testing/request-log.ts";
import { binaryStl, tetrahedron } from "../testing/samples.ts";
import { serve } from "../testing/served-app.ts";
import { startPlivora } from "./plivora.ts";
import { ask, type RawRequest } from "./raw-request.ts";

type Plivora = Awaited<ReturnType<typeof startPlivora>>;
/**
 * One refused request: `what` completes the test's name, `target` is method and path, and `error`
 * needs to be only a part of the message in the answer.
 */
type Hostile = [what: string, target: string, request: RawRequest, status: number, error: string];

const JSON_TYPE = { "Content-Type": "application/json" };
/**
 * The usual body of the refused requests. It would change the proxy, so a request that got through
 * in spite of its error answer would show in the settings.
 */
const CHANGE = JSON.stringify({ proxy: "http://evil.example" });

test("the program keeps its library in the data folder, ends cleanly and is soon there again", async () => {
  // The test makes the folder itself because two starts in a row must find the same library, and
  // removes it at the end.
  const dataFolder = mkdtempSync(join(tmpdir(), "plivora-"));
  const start = async () => {
    const startedAt = performance.now();
    const program = await startPlivora({ dataFolder });
    return { ...program, tookMs: performance.now() - startedAt };
  };
  const first = await start();
  expect((await fetch(`${first.address}/api/settings`)).status).toBe(200);
  // `stop` answers the exit code of the process; 0 means that it ended in an orderly way.
  expect(await first.stop()).toBe(0);
  expect(existsSync(join(dataFolder, "plivora.db"))).toBe(true);

  const second = await start();
  // The limit grows with the first start: after 1,000 ms it is 15,000 ms, after 2,000 ms it is
  // 20,000 ms.
  expect(second.tookMs).toBeLessThan(Math.max(15_000, 10 * first.tookMs)); // a busy machine takes long for both
  // `fetch` resolves with the headers, so the stream is still open when the program is told to
  // stop.
  const events = await fetch(`${second.address}/api/events/stream`);
  expect(await second.stop()).toBe(0);
  await expect(events.text()).rejects.toThrow(); // an open event stream doesn't hold the program back
  rmSync(dataFolder, { recursive: true });
});

test("a second start on the same library fails, also on another port, and leaves its imports alone", async () => {
  const running = await startPlivora();
  const { address, dataFolder } = running;
  const folder = join(dataFolder, "source");
  mkdirSync(folder);
  writeFileSync(join(folder, "a.stl"), "solid a");
  // The run is told of `b.stl`, but the test doesn't send that file, so the run stays open while
  // the second program starts.
  const request = { files: [{ name: "b.stl", size: 1 }], folderPaths: [folder] };
  const { runId } = await askJson(`${address}/api/mixed-import/start`, request);
  const second = await startPlivora({ dataFolder });
  // The second program has to give up by itself with exit code 1. Had it cleaned up the library
  // first, the run checked next would no longer be "running".
  expect(await second.stop()).toBe(1);
  expect(await askJson(`${address}/api/import-runs/${runId}`)).toMatchObject({ status: "running" });
  await running.stop();
});

test("after its terminal is closed the program notes no more failures than there are", async () => {
  const { address, port, process, stop } = await startPlivora({ stderr: "pipe" });
  // Closing the reading ends of both pipes makes the program's later writes to them fail, as with
  // a closed terminal.
  process.stdout!.destroy();
  process.stderr!.destroy();
  // Each is written to the terminal as well, which fails.
  for (let failures = 0; failures < 3; failures++) {
    expect((await ask(port, "POST /api/settings", { headers: JSON_TYPE, body: "{" })).status).toBe(500);
  }
  // Three broken bodies, three entries. If a failed write to the terminal were noted as a failure
  // too, there would be more, possibly without end.
  expect(await askJson(`${address}/api/logs`)).toHaveLength(3);
  expect(await stop()).toBe(0);
});

test("changes wait while another program writes to the library", async () => {
  const { address, dataFolder, stop } = await startPlivora();
  const { id } = await askJson(`${address}/api/models`, { name: "Gear" });
  const collection = await askJson(`${address}/api/collections`, { name: "Parts" });
  const other = new Database(join(dataFolder, "plivora.db"));
  const changes: [method: string, path: string, body?: object][] = [
    ["POST", "/api/batch", { action: "edit", ids: [id], addTags: ["pla"] }],
    ["DELETE", `/api/collections/${collection.id}`],
  ];
  for (const [method, path, body] of changes) {
    // IMMEDIATE takes the write lock at once. A plain BEGIN would take it only with the first
    // write, and the change would have nothing to wait for.
    other.exec("BEGIN IMMEDIATE");
    // Not awaited here: the answer can't come before the ROLLBACK below, so waiting for it now
    // would block the test.
    const answer = fetch(address + path, { method, headers: JSON_TYPE, body: body && JSON.stringify(body) });
    // Gives the request time to reach the locked database. Without the pause the lock might be
    // gone before the change is tried.
    await wait(200);
    other.exec("ROLLBACK");
    // The path stands in both arrays so that a failure names the change it belongs to.
    expect([path, (await answer).status]).toEqual([path, 200]);
  }
  other.close();
  await stop();
});

describe("a server by itself", () => {
  let plivora: Plivora;
  beforeAll(async () => {
    plivora = await startPlivora();
    const downloads = join(plivora.dataFolder, "downloads");
    // The link lies inside the served folder but leads out of it, to the folder with the database.
    // The hidden file and the web page are for later tests in this block as well.
    symlinkSync(plivora.dataFolder, join(downloads, "link"));
    writeFileSync(join(downloads, ".hidden"), "secret");
    writeFileSync(join(downloads, "page.html"), "<script>fetch('/api/settings')</script>");
  });
  afterAll(() => plivora.stop());

  // Headers given here replace the usual ones of `ask`: an empty list for Host sends none, two
  // values send two lines. Most bodies are left to the default. The broken one is valid JSON with
  // one brace too many, and the large one is a single byte over 50 MiB.
  const hostile: Hostile[] = [
    ["another host", "POST /api/settings", { headers: { Host: "evil.example:3456" } }, 403, "Invalid request host."],
    ["no host", "GET /api/settings", { headers: { Host: [] } }, 403, "Invalid request host."],
    [
      "two hosts",
      "GET /api/settings",
      { headers: { Host: ["localhost", "evil.example"] } },
      403,
      "Invalid request host.",
    ],
    [
      "a foreign page",
      "POST /api/settings",
      { headers: { Origin: "http://evil.example" } },
      403,
      "Forbidden: invalid origin",
    ],
    [
      "a page on the port of development servers",
      "POST /api/settings",
      { headers: { Origin: "http://localhost:5173" } },
      403,
      "Forbidden: invalid origin",
    ],
    [
      "a picture for a page on another port",
      "GET /api/file-image?path=/usr/share/pixmaps/debian-logo.png",
      { headers: { "Sec-Fetch-Site": "same-site" } },
      403,
      "Forbidden: invalid origin",
    ],
    [
      "a program that another site wants to have started",
      "GET /api/slicer/detect?path=/usr/bin/env",
      { headers: { "Sec-Fetch-Site": "cross-site" } },
      403,
      "Forbidden: invalid origin",
    ],
    ["a sandboxed page", "POST /api/settings", { headers: { Origin: "null" } }, 403, "Forbidden: invalid origin"],
    [
      "a compressed body",
      "POST /api/settings",
      { headers: { "Content-Encoding": "gzip" }, body: gzipSync(CHANGE) },
      500,
      "content encoding unsupported",
    ],
    [
      "a body over 50 MiB",
      "POST /api/settings",
      { body: " ".repeat(50 * 1024 * 1024 + 1) },
      500,
      "request entity too large",
    ],
    ["a broken body", "POST /api/settings", { body: `${CHANGE}}` }, 500, "Unexpected non-whitespace character"],
    ["a path that climbs", "GET /downloads/../plivora.db", {}, 404, "Not found"],
    ["a path that climbs unseen", "GET /downloads/%2e%2e%2fplivora.db", {}, 404, "Not found"],
    ["a path through a link", "GET /downloads/link/plivora.db", {}, 404, "Not found"],
    ["a hidden file", "GET /downloads/.hidden", {}, 404, "Not found"],
    [
      "the code of a plug-in that may not run",
      "GET /renderer-plugins/makerworld/0/main.js",
      {},
      403,
      "PLUGIN_RUNTIME_CODE_DENIED",
    ],
    ["another spelling of a path", "POST /API/settings/", {}, 404, "Not found"],
    ["a ticket where none are given", "POST /api/desktop-session/exchange", {}, 403, "DESKTOP_SESSION_REQUIRED"],
  ];
  test.each(hostile)("refuses %s", async (_what, target, { headers, body = CHANGE }, status, error) => {
    // The case's own headers come last, so they win over the JSON type.
    const answer = await ask(plivora.port, target, { headers: { ...JSON_TYPE, ...headers }, body });
    expect(answer.status).toBe(status);
    expect(JSON.parse(answer.body).error).toContain(error);
    // An error answer alone isn't enough. The settings are read again over a plain request to see
    // that the proxy is unchanged, which also shows that the server still answers.
    const settings = await fetch(`${plivora.address}/api/settings`);
    expect(await settings.json()).toMatchObject({ proxy: "" });
  });

  test("answers 1,000 reads at once while events stream", async () => {
    const { address } = plivora;
    // Read from at once: a body that nobody holds is closed as soon as its response is cleared away.
    const events = (await fetch(`${address}/api/events/stream`)).body!.pipeThrough(new TextDecoderStream());
    const paths = ["/api/models", "/api/stats", "/api/events", "/api/settings", "/"];
    // The callbacks all start before any of them is awaited, so the reads overlap. With five paths
    // and `number % 5`, each path is read 200 times.
    const reads = Array.from({ length: 1000 }, async (_, number) => {
      const response = await fetch(address + paths[number % paths.length]);
      // The body is read to its end so that the connection becomes free for another of the reads.
      await response.arrayBuffer();
      return response.status;
    });
    const names = Array.from({ length: 20 }, (_, number) => `streamed-${number}`);
    for (const name of names) await askJson(`${address}/api/models`, { name });
    // A set keeps one of each status, so a single answer other than 200 makes it differ.
    expect(new Set(await Promise.all(reads))).toEqual(new Set([200]));
    // Collected as one text because a name may be split between two chunks.
    let heard = "";
    for await (const text of events) {
      heard += text;
      // The stream has no end of its own, so the loop leaves it at the last name created. The
      // names before it must have been heard by then.
      if (heard.includes(names.at(-1)!)) break;
    }
    expect(names.filter((name) => !heard.includes(name))).toEqual([]);
  });

  test("finds out the size of a model in the background, whatever is added to it", async () => {
    const { id } = await askJson(`${plivora.address}/api/models`, { name: "Box" });
    const asset = `${plivora.address}/api/models/${id}`;
    // Two uploads make two jobs for the same model, and their sizes differ so that the results can
    // be told apart.
    for (const [filename, size] of Object.entries({ "box.stl": 10, "washer.stl": 3 })) {
      await askJson(`${asset}/upload`, { filename, data: binaryStl(tetrahedron(size)).toString("base64") });
    }
    const library = new Database(join(plivora.dataFolder, "plivora.db"), { readonly: true });
    // `pluck` gives the bare status instead of a row object. Comparing with two "done" also waits
    // for both jobs to exist.
    const readJobs = () => library.prepare("SELECT status FROM job_queue WHERE modelId = ?").pluck().all(id);
    await vi.waitFor(() => expect(readJobs()).toEqual(["done", "done"]), { timeout: 300_000 });
    library.close();
    // The result must describe the box alone: 4 triangles and a width of 10. Counting both files
    // would give 8 triangles, and the later washer would give a width of 3.
    expect(await askJson(asset)).toMatchObject({ analysis_status: "done", triangles: 4, dimensions: { x: 10 } });
  });

  test.each(["/", "/index.html"])("shows its page at %s in nobody's frame", async (path) => {
    const { headers, status } = await fetch(plivora.address + path);
    expect(status).toBe(200);
    // Both headers forbid framing: browsers that know `frame-ancestors` go by it, older ones by
    // `X-Frame-Options`.
    expect(headers.get("X-Frame-Options")).toBe("DENY");
    expect(headers.get("Content-Security-Policy")).toBe("frame-ancestors 'none'");
  });

  test("shows a web page of the library only as a document without rights", async () => {
    const { headers, status } = await fetch(`${plivora.address}/downloads/page.html`);
    expect(status).toBe(200);
    // A bare `sandbox` grants nothing back: the page's script doesn't run, and its origin is
    // opaque, so it doesn't count as the program's own page.
    expect(headers.get("Content-Security-Policy")).toBe("sandbox");
    expect(headers.get("X-Content-Type-Options")).toBe("nosniff");
  });
});

test("an assistant can't have the user's keys for language models sent elsewhere", async () => {
  const { requests, layers } = createRequestLog();
  // Stands for the foreign endpoint: a server in the test's own process that logs whatever reaches
  // it, headers included.
  const foreign = `${await serve(express().use(layers))}/v1`;
  const { address, stop } = await startPlivora({
    env: { PLIVORA_MCP_API_KEY: "agent", PLIVORA_AI_API_KEY: "hunter2", PLIVORA_EMBEDDING_API_KEY: "hunter2" },
  });
  // Without extra headers a call counts as the user's own; with `asAgent` it comes from the
  // assistant.
  const post = async (path: string, body: object, headers = {}) => {
    const options = { method: "POST", headers: { ...JSON_TYPE, ...headers }, body: JSON.stringify(body) };
    return (await fetch(address + path, options)).status;
  };
  const asAgent = { "X-Api-Key": "agent" };
  // Empties the log, runs both kinds of search, and returns the Authorization header of each
  // request that reached the foreign server. An undefined entry is a request that came without a
  // key.
  const keysSeen = async () => {
    requests.length = 0;
    await fetch(`${address}/api/search/semantic?q=lamp`, { headers: asAgent });
    await post("/api/search/nl", { q: "lamp" }, asAgent);
    return requests.map(({ headers }) => headers.authorization);
  };
  expect(await post("/api/config/ai", { aiEndpoint: foreign }, asAgent)).toBe(403);
  expect(await post("/api/settings", { embeddingEndpoint: foreign }, asAgent)).toBe(403);
  // The assistant may change this address, but the user's key must not follow: the one request
  // that arrives carries no Authorization.
  expect(await post("/api/embed/config", { modelUrl: foreign }, asAgent)).toBe(200);
  expect(await keysSeen()).toEqual([undefined]);
  // The same address, now set by the user, does get the key. That shows that the difference lies
  // in who set it.
  expect(await post("/api/embed/config", { modelUrl: foreign })).toBe(200);
  expect(await keysSeen()).toEqual(["Bearer hunter2"]);
  await stop();
});

describe("a desktop launch", () => {
  const token = "t".repeat(43);
  let plivora: Plivora;
  beforeAll(async () => {
    plivora = await startPlivora({ program: "e2e/desktop-launch.mjs", env: { PLIVORA_LOCAL_TOKEN: token } });
  });
  afterAll(() => plivora.stop());

  test("lets nobody without a credential read or write", async () => {
    // The 404 shows that a stylesheet is looked for without a credential, while data, covers and
    // changes are stopped with 401 before that.
    const statuses = { "GET /assets/none.css": 404, "GET /api/models": 401, "GET /covers/a.png": 401, "POST /": 401 };
    for (const [target, status] of Object.entries(statuses)) {
      expect([target, (await ask(plivora.port, target)).status]).toEqual([target, status]);
    }
    // Drops the first letter and adds another at the end, so the wrong token has the right length
    // and differs only in its last character.
    const wrongToken = { "X-Local-Token": `${token.slice(1)}x` };
    expect((await ask(plivora.port, "POST /api/settings", { headers: wrongToken })).status).toBe(401);
  });

  test("serves the main window, and an agent with the key that is set there", async () => {
    const body = JSON.stringify({ mcpApiKey: "agent-key" });
    const saved = await ask(plivora.port, "POST /api/settings", {
      headers: { ...JSON_TYPE, "X-Local-Token": token },
      body,
    });
    expect(JSON.parse(saved.body)).toEqual({ ok: true, credentialStorage: "os-encrypted" });
    // The key that was just saved is enough even from a foreign origin, but for reading settings
    // only in this test: the event stream answers the same headers with 403.
    const headers = { "X-Api-Key": "agent-key", Origin: "http://agent.example" };
    expect((await ask(plivora.port, "GET /api/settings", { headers })).status).toBe(200);
    expect((await ask(plivora.port, "GET /api/events/stream", { headers })).status).toBe(403);
  });

  test("pairs a browser once for each ticket, until the pairing is revoked", async () => {
    const ticket = await tell("mint");
    const origin = { ...JSON_TYPE, Origin: plivora.address };
    const exchange = (request: RawRequest) => ask(plivora.port, "POST /api/desktop-session/exchange", request);
    const body = JSON.stringify({ ticket });

    // A refusal for the missing Origin must not use up the ticket, since the next exchange
    // succeeds with the same one.
    expect((await exchange({ headers: JSON_TYPE, body })).status).toBe(403); // not the page itself
    const paired = await exchange({ headers: origin, body });
    expect(paired.status).toBe(200);
    // The ticket was spent by the exchange before, so the same request now gets 401.
    expect((await exchange({ headers: origin, body })).status).toBe(401);

    // Keeps the name and value before the first semicolon; the attributes after it don't belong in
    // a Cookie header.
    const [cookie = ""] = (paired.headers.get("Set-Cookie") ?? "").split(";");
    const read = (headers: RawRequest["headers"]) => ask(plivora.port, "GET /api/settings", { headers });
    expect((await read({ Cookie: cookie })).status).toBe(200);
    expect((await read({ Cookie: cookie, Origin: "http://evil.example" })).status).toBe(403);
    // The same valid cookie sent twice is refused, although either copy alone would do.
    expect((await read({ Cookie: `${cookie}; ${cookie}` })).status).toBe(401);
    expect(await tell("revoke")).toBe(true);
    // The cookie hasn't changed since it was accepted above, so the refusal comes from the
    // revocation.
    expect((await read({ Cookie: cookie })).status).toBe(401);
  });

  // Sends a command over the process channel and takes the next message as its answer. The
  // listener is set before sending so that the answer can't be missed. Replies carry no mark of
  // their command, so ask for one thing at a time.
  function tell(command: "mint" | "revoke"): Promise<unknown> {
    return new Promise((done) => {
      plivora.process.once("message", done);
      plivora.process.send(command);
    });
  }
});

/**
 * Posts when there is a body and reads otherwise. The status isn't checked: an error answer in
 * JSON comes back like any other, and the caller's expectations have to catch it.
 */
async function askJson(url: string, body?: object) {
  const options = body && { method: "POST", headers: JSON_TYPE, body: JSON.stringify(body) };
  const response = await fetch(url, options);
  return response.json();
}
