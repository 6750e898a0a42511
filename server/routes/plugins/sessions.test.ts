/*
 * Tests a plug-in session over its whole life: issue, use for requests, refusals, permissions, end
 * and rate limit. Each test opens a program of its own through `openProgram`, which adds one
 * plug-in, gets it a session and returns the header that proves it. Requests with that header act
 * as the plug-in, those without it as the local user. Several tests also read the database, to
 * check what is kept of sessions and which audit rows requests leave. Clocks are faked only after
 * the program is open, so the first session starts in real time.
 */
import { appendFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { openPluginProgram } from "../../../testing/plugin-program.ts";
import { registerPluginRoutes } from "./plugins.ts";
import { registerPluginSessionRoutes } from "./sessions.ts";

/**
 * The capabilities mix usable and unusable entries: a text and an object with a text as id become
 * the task types "slice" and "paint", while the numeric id and the text of 97 characters are
 * dropped.
 */
const READER = {
  id: "reader",
  permissions: ["events:subscribe", "models:read"],
  contributes: { capabilities: ["slice", { id: "paint" }, { id: 5 }, "x".repeat(97)] },
};

/** A program whose other routes tell who calls. */
async function openProgram() {
  // The catch-all is registered last, so it answers only what the plug-in routes leave over, such
  // as `/api/models`. It echoes who the request was taken for; JSON drops an undefined
  // `pluginSession`, so a user's answer has just the actor.
  const program = await openPluginProgram(
    registerPluginSessionRoutes,
    registerPluginRoutes,
    (app) => void app.use("/api", ({ actor, pluginSession }, res) => void res.json({ actor, pluginSession })),
  );
  program.addPlugin(READER);
  await program.ask("GET /api/plugins");
  // Sent without the plug-in's header, thus as the user: a plug-in that asks for a session itself
  // gets 403.
  const start = async (id = "reader") => program.ask(`POST /api/plugins/${id}/session`, {});
  const { body: session } = await start();
  const headers = { Authorization: `PluginSession ${session.token}` };
  return { ...program, start, session, headers };
}

// Without this, a faked clock would carry over into the next test.
afterEach(() => void vi.useRealTimers());

test("a plug-in gets a session for what its manifest declares, and its requests are its own", async () => {
  const { db, ask, session, headers } = await openProgram();
  expect(session).toMatchObject({
    contractVersion: "plivora.plugin-session.v1",
    sessionId: expect.stringMatching(/^ps_[0-9a-f-]{36}$/),
    token: expect.stringMatching(/^[\w-]{43}$/),
    permissions: READER.permissions,
    taskTypes: ["slice", "paint"],
    securityMode: "legacy-trusted",
    runtime: { codeBaseUrl: expect.stringMatching(/^\/renderer-plugins\/reader\/[0-9a-f]{64}$/) },
  });
  // Searches every column of every row, so the token may not be stored in clear text anywhere in
  // the table.
  expect(JSON.stringify(db.prepare("SELECT * FROM plugin_sessions").all())).not.toContain(session.token);

  const claims = { "X-Actor-Type": "Plugin", "X-Actor-Id": "reader", "X-Plugin-Session": session.sessionId };
  // Three ways to show the same session: the token alone, the token with matching claims, whose
  // type may differ in case, and the scheme in lower case with two spaces after it.
  for (const own of [headers, { ...headers, ...claims }, { Authorization: `pluginsession  ${session.token}` }]) {
    expect((await ask("GET /api/models", undefined, own)).body).toEqual({
      actor: { type: "plugin", id: "reader" },
      pluginSession: {
        id: session.sessionId,
        pluginId: "reader",
        securityMode: "legacy-trusted",
        permissions: READER.permissions,
        taskTypes: ["slice", "paint"],
        userId: "local",
        tenantId: "local",
        workspaceId: "default",
      },
    });
  }
  expect((await ask("GET /api/models")).body).toEqual({ actor: { type: "user", id: "local" } });
});

const refusals: [what: string, headers: Record<string, string>, status: number, error: string][] = [
  ["without a token", { Authorization: "PluginSession" }, 401, "Plugin session token is required."],
  ["that only calls itself a plug-in", { "X-Actor-Type": "PLUGIN" }, 401, "Plugin session token is required."],
  ["with an invented token", { Authorization: "PluginSession abc" }, 401, "Plugin session token is invalid."],
  ["as somebody else", { "X-Actor-Type": "agent" }, 403, "Plugin session requires plugin actor type."],
  [
    "under another session",
    { "X-Plugin-Session": "" },
    403,
    "Plugin session identifier does not match authenticated session.",
  ],
  ["as another plug-in", { "X-Actor-Id": "other" }, 403, "Plugin session identity does not match request actor."],
];
test("a plug-in's request must show a session of its own", async () => {
  const { ask, headers, db } = await openProgram();
  for (const [what, own, status, error] of refusals) {
    // The 401 cases send only their own headers, so no valid token is present. The 403 cases are
    // laid over the valid token, so the wrong claim alone causes the refusal.
    const shown = status === 401 ? own : { ...headers, ...own };
    // The case's title serves as request id, which ties each answer and each audit row to its
    // case.
    const answer = await ask("GET /api/models", undefined, { ...shown, "X-Request-Id": what });
    expect([what, answer.status, answer.body]).toEqual([what, status, { error, requestId: what }]);
  }
  const rows = db.prepare("SELECT request_id, decision, status_code, reason FROM plugin_api_audit").raw().all();
  // Every refusal leaves one row, in the order of the requests; the gap in the pattern skips the
  // headers.
  expect(rows).toEqual(refusals.map(([what, , status, error]) => [what, "denied", status, error]));
});

test("a plug-in does what its permissions cover, and never changes plug-ins or settings", async () => {
  const { ask, headers, db } = await openProgram();
  // The plug-in holds only `events:subscribe` and `models:read`. Requests go out one after another
  // in this order, which the audit rows below rely on.
  const answers = {
    "GET /api/models": 200,
    "PATCH /api/models/a": 403,
    "GET /api/plugins": 200,
    "DELETE /api/plugins/reader": 403,
    "POST /api/plugins/reader/session": 403,
    "POST /api/settings": 403,
    "GET /api/events": 200,
    "GET /api/platform-auth": 403,
    "GET /api/auth/status": 403,
    "POST /api/thingiverse/grab": 403,
    "POST /api/mw/download": 403,
  };
  for (const [request, status] of Object.entries(answers)) {
    expect([request, (await ask(request, undefined, headers)).status]).toEqual([request, status]);
  }
  const rows = db.prepare("SELECT path, required_permission, decision, reason FROM plugin_api_audit").raw().all();
  // A look at the events leaves no row: whoever listens does that every second.
  expect(rows).toEqual([
    ["/api/models", "models:read", "allowed", null],
    ["/api/models/a", "models:write", "denied", "permission-denied"],
    ["/api/plugins", null, "allowed", null],
    ["/api/plugins/reader", null, "denied", "Plugins may not change this."],
    ["/api/plugins/reader/session", null, "denied", "Plugins may not change this."],
    ["/api/settings", null, "denied", "Plugins may not change this."],
    ["/api/platform-auth", null, "denied", "Plugins may not change this."],
    ["/api/auth/status", null, "denied", "Plugins may not change this."],
    ["/api/thingiverse/grab", "models:write", "denied", "permission-denied"],
    ["/api/mw/download", "models:write", "denied", "permission-denied"],
  ]);
});

test("a session ends by itself, when it is revoked, and with its plug-in", async () => {
  const { db, ask, headers, start, refused } = await openProgram();
  const error = async (own = headers) => (await ask("GET /api/models", undefined, own)).body.error;
  const startAgain = async () => ({ Authorization: `PluginSession ${(await start()).body.token}` });

  // Only `Date` is faked, so real timers go on working while requests run. The clock jumps ahead
  // 1,200,000 ms, which is 20 minutes.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 1_200_000 });
  expect(await error()).toBe("Plugin session has expired.");
  const second = await startAgain();
  expect(await error(second)).toBeUndefined();
  // Counts two because the first session has expired but was not yet revoked.
  expect((await ask("POST /api/plugins/reader/session/revoke")).body.revoked).toBe(2);
  expect(await error(second)).toBe("Plugin session has been revoked.");

  const third = await startAgain();
  // A refusal by the release blocks the session without revoking it: once `refused` is cleared,
  // the third session fails for another reason.
  refused.add("reader");
  expect(await error(third)).toBe("PLUGIN_NOT_AVAILABLE_IN_RELEASE");
  expect(await start()).toMatchObject({ status: 403, body: { error: "PLUGIN_RUNTIME_SESSION_DENIED" } });
  refused.clear();
  // Written straight into the table, past the disable route, so the next request itself has to
  // notice. That request also revokes the session, which is why the same call gives a different
  // error the second time.
  db.exec("UPDATE plugin_registry SET enabled = 0");
  expect(await error(third)).toBe("Plugin is disabled.");
  expect(await error(third)).toBe("Plugin session has been revoked.");
  expect((await start()).body).toEqual({ error: "PLUGIN_RUNTIME_SESSION_DENIED" });
  // An unknown plug-in gets 403 like one that may not run, not 404.
  expect((await start("nobody")).status).toBe(403);
});

test("a session may ask 300 times a minute", async () => {
  const { ask, headers } = await openProgram();
  // The limit is measured with `performance`, not `Date`. With that clock standing still, all 300
  // requests fall into the same minute however long they really take.
  vi.useFakeTimers({ toFake: ["performance"] });
  const statusOf = async () => (await ask("GET /api/models", undefined, headers)).status;
  const statuses = await Promise.all(Array.from({ length: 300 }, statusOf));
  expect(new Set(statuses)).toEqual(new Set([200]));
  // Request 301 is one too many; after 60,000 ms the session may ask again.
  expect(await statusOf()).toBe(429);
  vi.advanceTimersByTime(60_000);
  expect(await statusOf()).toBe(200);
});

test("a signed plug-in with a changed byte gets no session", async () => {
  const { root, start, ask } = await openProgram();
  // One added space is enough to break the match with the signed hashes.
  appendFileSync(join(root, "reader/main.js"), " ");
  expect((await start()).body).toEqual({ error: "PLUGIN_RUNTIME_SESSION_DENIED" });
  const [listed] = (await ask("GET /api/plugins")).body.plugins;
  expect(listed).toMatchObject({ signatureStatus: "invalid", signatureError: expect.stringContaining("hashes") });
  // Once the file is rewritten, a session is issued again, so an earlier failed check isn't held
  // against the plug-in.
  writeFileSync(join(root, "reader/main.js"), "export default {};");
  expect((await start()).status).toBe(201);
});
