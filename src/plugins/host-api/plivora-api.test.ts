/*
 * Checks the API as a plug-in sees it, from the call down to the request that leaves the page. The
 * global fetch is replaced by a mock that hands out queued answers in order, so a test pushes its
 * answers before the step that asks for them and afterwards compares what was sent. Tests of
 * subscriptions also run on fake timers, which they move forward by hand.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import "../../shell/i18n.ts";
import { parseManifest } from "../plugin-manifest.ts";
import { PlivoraAPI } from "./plivora-api.ts";

type Answer = [status: number, body: unknown, statusText?: string];

const answers: Answer[] = [];
/**
 * Once the queue is empty, each further request succeeds with an empty object. A request too many
 * therefore doesn't fail by itself; it shows only in the recorded calls.
 */
const ask = vi.fn(async (_path: string, _options: RequestInit) => {
  const [status, body, statusText] = answers.shift() ?? [200, {}];
  return new Response(typeof body === "string" ? body : JSON.stringify(body), { status, statusText });
});
// The mock and its queue are shared by all tests, so calls and unused answers must be cleared.
// mockClear forgets the calls but keeps the implementation.
beforeEach(() => {
  vi.stubGlobal("fetch", ask);
  ask.mockClear();
  answers.length = 0;
});
afterEach(() => vi.useRealTimers());

const openApi = (permissions: readonly string[] = [], more: object = {}) =>
  new PlivoraAPI(
    parseManifest({ manifestVersion: 3, name: "tidier", version: "1.0.0", entryPoint: "a.js", permissions, ...more }),
    { sessionId: "s1", token: "t1" },
  );
/**
 * Gives method, path and parsed body of each request so far. Headers are left out, since they hold
 * a random request id.
 */
const requests = () =>
  ask.mock.calls.map(([path, { method = "GET", body }]) => [method, path, body && JSON.parse(String(body))]);

test("a plug-in can't pass for another", async () => {
  // The names are in mixed case on purpose, because identity headers must be dropped however they
  // are spelled. The content type is no such header and has to survive.
  const headers = {
    "x-actor-ID": "other",
    authorization: "PluginSession x",
    "X-Plugin-Session": "x",
    "content-type": "text/a",
  };
  await openApi()._hostRequest("/api/x", { headers });
  const sent = new Headers(ask.mock.lastCall![1].headers);
  const names = ["Content-Type", "X-Actor-Type", "X-Actor-Id", "X-Plugin-Session", "Authorization"];
  expect(names.map((name) => sent.get(name))).toEqual(["text/a", "plugin", "tidier", "s1", "PluginSession t1"]);
});

test("a session that has run out is renewed once for each request", async () => {
  const api = openApi(["models:read"]);
  const expired: Answer = [401, { error: "Plugin session has expired." }];
  // Three answers for one call: the refusal, the new session, and the same request sent again.
  answers.push(expired, [201, { sessionId: "s2", token: "t2" }], [200, { total: 1 }]);
  expect(await api.models.getStats()).toEqual({ total: 1 });
  expect(requests().map(([method, path]) => `${method} ${path}`)).toEqual([
    "GET /api/stats",
    "POST /api/plugins/tidier/session",
    "GET /api/stats",
  ]);
  expect(new Headers(ask.mock.lastCall![1].headers).get("Authorization")).toBe("PluginSession t2");
  // The repeated request is refused as well. No second renewal follows, and the error is the text
  // of that last refusal.
  answers.push(expired, [201, {}], expired);
  await expect(api.models.getStats()).rejects.toThrow("Plugin session has expired.");
  // Here the renewal itself is denied. Were the request sent again all the same, the empty queue
  // would answer 200 and the call would not reject.
  answers.push(expired, [403, { error: "PLUGIN_RUNTIME_SESSION_DENIED" }]);
  await expect(api.models.getStats()).rejects.toThrow("PLUGIN_RUNTIME_SESSION_DENIED");
});

/**
 * The sources of the message, by rank: an error text, the message within an error object, the
 * status text, and at last the bare status number.
 */
const failures: [answer: Answer, message: string][] = [
  [[404, { error: "Not found" }], "Not found"],
  [[403, { contractVersion: "1", error: { code: "x", message: "Not declared" } }], "Not declared"],
  [[502, "<h1>Oops</h1>", "Bad Gateway"], "Bad Gateway"],
  [[500, ""], "HTTP 500"],
  [[409, { ok: false, needsConfirm: true }], "HTTP 409"],
];
test.each(failures)("%j fails with the server's own words: %s", async (answer, message) => {
  answers.push(answer);
  // An Error object makes toThrow compare the whole message; a string would be content with a part
  // of it.
  await expect(openApi()._hostRequest("/api/x")).rejects.toThrow(new Error(message));
});

test("what a plug-in may not do is refused before anybody is asked", async () => {
  const missing = (permission: string) => `Plugin "tidier" does not have permission: ${permission}`;
  await expect(openApi(["models:write"]).assets.importFiles([])).rejects.toThrow(missing("files:write"));
  await expect(openApi().storage.get("a")).rejects.toThrow(missing("storage:read"));
  // subscribe throws at once instead of returning a promise, hence the function around it and no
  // rejects.
  expect(() => openApi().events.subscribe("*", () => {})).toThrow(missing("events:subscribe"));
  const allowed = { networkAccess: { allowedDomains: ["*.example.com"] } };
  await expect(openApi(["network:fetch"], allowed).network.fetch("https://example.org/")).rejects.toThrow(
    `network.fetch: "example.org" is not in this plugin's networkAccess.allowedDomains`,
  );
  expect(ask).not.toHaveBeenCalled();
});

test("what a plug-in names stays within its place in the request", async () => {
  const api = openApi(["models:read", "models:write", "files:write", "network:fetch", "storage:read", "storage:write"]);
  // Dots stay as they are, but the slash becomes %2F and the question mark %3F. The value thus
  // remains one segment and can't lead to the settings.
  await api.models.get("../settings?a");
  await api.models.importRemote({ operation: "attach", name: "a" });
  await api.models.list({ q: "a&b", tag: undefined });
  // JSON would drop an undefined value, so it is sent as null.
  await api.storage.secure.set("a/b", undefined);
  // A failed read of storage is told as undefined, not as an error.
  answers.push([500, {}]);
  expect(await api.storage.get("a")).toBeUndefined();
  expect(requests()).toEqual([
    ["GET", "/api/models/..%2Fsettings%3Fa", undefined],
    ["POST", "/api/assets/remote", { operation: "import", name: "a" }],
    ["GET", "/api/models?q=a%26b", undefined],
    ["PUT", "/api/plugin-storage/tidier/secure/a%2Fb", { value: null, expiresAt: null }],
    ["GET", "/api/plugin-storage/tidier/a", undefined],
  ]);
});

test("a subscription tells of each event once, the oldest first, and of none after its end", async () => {
  vi.useFakeTimers({ now: Date.parse("2026-01-01T00:00:00Z") });
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const event = (second: number, type: string) => ({
    id: `${second} ${type}`,
    ts: `2026-01-01T00:00:0${second}.000Z`,
    type,
  });
  const heard: string[] = [];
  // The server answers newest first. The handler must hear 1 before 3, and job.done at second 2
  // doesn't match the pattern.
  answers.push([200, { events: [event(3, "model.updated"), event(2, "job.done"), event(1, "model.created")] }]);
  const unsubscribe = openApi(["events:subscribe"]).events.subscribe("model.*", async ({ type }) => {
    heard.push(type);
    // The handler is async, so this is a rejected promise, which the subscription must also
    // notice. It warns and leaves the rest of that answer untold: the event of second 5 is not
    // heard.
    if (type === "model.deleted") throw new Error("It was needed.");
    if (type === "model.purged") unsubscribe();
  });
  await vi.advanceTimersByTimeAsync(0);
  answers.push([200, { events: [event(5, "model.created"), event(4, "model.deleted")] }]);
  await vi.advanceTimersByTimeAsync(1000);
  expect(warn).toHaveBeenCalledOnce();
  // purged ends the subscription in the middle of an answer, so the event of second 6 must not be
  // told any more.
  answers.push([200, { events: [event(6, "model.created"), event(5, "model.purged")] }]);
  await vi.advanceTimersByTimeAsync(5000);
  expect(heard).toEqual(["model.created", "model.updated", "model.deleted", "model.purged"]);
  // Characters 17 to 22 of the timestamp are the seconds with their milliseconds.
  const since = ask.mock.calls.map(([path]) => new URLSearchParams(path.split("?")[1]).get("since")?.slice(17, 23));
  // Each question starts one millisecond before a known moment: the start at 00.000, the newest
  // event told at 03.000, and the event at 04.000 whose handler failed. Just three entries also
  // prove that nobody asks after the end.
  expect(since).toEqual(["59.999", "02.999", "03.999"]);
});

test("who waits for one type hears of a whole import, also of what was stored in the moment of the last answer", async () => {
  vi.useFakeTimers({ now: Date.parse("2026-01-01T00:00:00Z") });
  // All events share one timestamp, so only their ids can tell the new one from those already
  // heard.
  const created = (id: number) => ({ id, ts: "2026-01-01T00:00:01.000Z", type: "model.created" });
  const heard: unknown[] = [];
  // The second answer repeats 1 and 2. They must be skipped, while 3 must be told although it is
  // no later than they are.
  answers.push([200, { events: [created(2), created(1)] }], [200, { events: [created(3), created(2), created(1)] }]);
  const unsubscribe = openApi(["events:subscribe"]).events.subscribe("model.created", ({ id }) => heard.push(id));
  await vi.advanceTimersByTimeAsync(1000);
  unsubscribe();
  expect(heard).toEqual([1, 2, 3]);
  const { type, limit } = Object.fromEntries(new URLSearchParams(ask.mock.lastCall![0].split("?")[1]));
  expect([type, limit]).toEqual(["model.created", "500"]);
});

test("who waits for one type misses nothing, however much has happened since the last answer", async () => {
  vi.useFakeTimers({ now: Date.parse("2026-01-01T00:00:00Z") });
  const created = (id: number) => ({ id, ts: "2026-01-01T00:00:01.000Z", type: "model.created" });
  // Ids run from 700 down to 1. The first answer holds 700 to 201, a full 500, and the second the
  // remaining 200.
  const newestFirst = Array.from({ length: 700 }, (_, index) => created(700 - index));
  answers.push([200, { events: newestFirst.slice(0, 500) }], [200, { events: newestFirst.slice(500) }]);
  const heard: unknown[] = [];
  const unsubscribe = openApi(["events:subscribe"]).events.subscribe("model.created", ({ id }) => heard.push(id));
  // No time passes, so both pages belong to the same round and don't wait for the next one.
  await vi.advanceTimersByTimeAsync(0);
  unsubscribe();
  expect(heard).toEqual(newestFirst.map(({ id }) => id).reverse());
  // The second page is asked for from the oldest id of the first, 201.
  expect(new URLSearchParams(ask.mock.lastCall![0].split("?")[1]).get("beforeId")).toBe("201");
});

test("a text is the plug-in's own, else the program's", () => {
  const messages = { en: { saved: "Saved {0} of {1}", none: "Nothing" }, zh: { saved: "已保存" } };
  const { t } = openApi([], { i18n: { messages } }).i18n;
  // A place without a value stays as written, whereas null leaves it empty. A key that the plug-in
  // lacks is looked up among the program's texts, and one unknown there too comes back itself.
  expect([t("saved", 3), t("saved", null, 4), t("common.cancel"), t("unknown")]).toEqual([
    "Saved 3 of {1}",
    "Saved  of 4",
    "Cancel",
    "unknown",
  ]);
});
