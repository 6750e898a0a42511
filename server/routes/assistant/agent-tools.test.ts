import { afterEach, expect, test, vi } from "vitest";
import { BUILTIN_TOOL_RISK } from "../../../common/agent-tool-spec.ts";
import { openAssetLibrary } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { openPluginProgram } from "../../../testing/plugin-program.ts";
import { serveRoutes } from "../../../testing/served-app.ts";
import { PolicyEngine } from "../../assistant/policy-engine.ts";
import { createToolGateway } from "../../assistant/tool-gateway.ts";
import { createBuiltinTools } from "../../assistant/tools/builtin-tools.ts";
import { completionGuard } from "../../plugins/completion-guard.ts";
import { storePluginTool } from "../../plugins/tool-registry.ts";
import { createProductTools } from "../../products/tools/product-tools.ts";
import { registerAgentToolRoutes } from "./agent-tools.ts";

afterEach(() => void vi.useRealTimers());

/** What the page is sent, and its answer to it. */
type PageTool = (args: unknown) => { result?: unknown; error?: object };

async function openTools() {
  let pageTool: PageTool | null = null;
  const page = {
    mainFrame: {},
    send: (_channel: string, data: unknown) => {
      const { callId, nonce, args } = data as { callId: string; nonce: string; args: unknown };
      const answer = { callId, nonce, ...pageTool!(args) };
      setImmediate(() => completionGuard.consume({ page, frame: page.mainFrame }, answer));
    },
  };
  let toolGateway!: ReturnType<typeof createToolGateway>;
  const program = await openPluginProgram((app, ctx) => {
    app.use((req, _res, next) => {
      req.trustedAgent = req.get("X-Api-Key") !== undefined;
      next();
    });
    toolGateway = createToolGateway({
      ...ctx,
      BUILTIN_TOOLS: new Map(Object.entries(createBuiltinTools(ctx))),
      policyEngine: new PolicyEngine(ctx.db),
      getMainWindow: () => pageTool && { page },
    });
    registerAgentToolRoutes(app, { ...ctx, toolGateway });
  });
  const { db, ask } = program;
  return {
    ...program,
    toolGateway,
    call: (tool: string, args = {}) => ask(`POST /api/agent/tools/${tool}`, args),
    askAsAgent: (request: string, body: object) => ask(request, body, { "X-Api-Key": "key" }),
    showPage: (tool: PageTool) => {
      pageTool = tool;
    },
    logs: () =>
      db
        .prepare("SELECT tool_name, actor_type, plugin_id, status, error_message FROM agent_tool_logs ORDER BY rowid")
        .raw()
        .all(),
  };
}

test("a deletion waits until the user confirms it, once, in time and with the right word", async () => {
  const { db, ask, call, askAsAgent, runPlugin, logs } = await openTools();
  const { body: created } = await call("create_model", { name: "Dragon" });
  const args = { id: created.result.id, note: { password: "hunter2" } };
  const { status, body: held } = await askAsAgent("POST /api/agent/tools/delete_model", args);
  expect([status, held]).toMatchObject([409, { ok: false, needsConfirm: true, requestedAction: { args } }]);
  const isDeleted = () => db.prepare("SELECT deleted FROM models").pluck().get() === 1;

  const confirmation = { confirmationId: held.confirmationId, confirmationToken: held.confirmationToken };
  const confirm = `POST ${held.confirmEndpoint}`;
  const askAsPlugin = await runPlugin({ id: "tidier", permissions: ["agent:tools"] });
  const wrong = { ...confirmation, confirmationToken: "0".repeat(64) };
  const refusals = [
    await ask(confirm, { confirmationId: held.confirmationId }),
    await askAsAgent(confirm, confirmation),
    await askAsPlugin(confirm, confirmation),
    await ask("POST /api/agent/tools/get_stats/confirm", confirmation),
    await ask(confirm, wrong),
  ];
  expect(refusals.map((refusal) => refusal.status)).toEqual([400, 403, 403, 404, 403]);
  vi.useFakeTimers({ toFake: ["Date"], now: held.expiresAt * 1000 });
  expect(await ask(confirm, confirmation)).toMatchObject({ status: 409 });
  expect(isDeleted()).toBe(false);

  vi.setSystemTime(held.expiresAt * 1000 - 1);
  expect(await ask(confirm, confirmation)).toMatchObject({ status: 200, body: { ok: true, result: { ok: true } } });
  expect(isDeleted()).toBe(true);
  expect(await ask(confirm, confirmation)).toMatchObject({ status: 409 });
  expect(logs().slice(1)).toEqual([
    ["delete_model", "agent", null, "blocked", "approval_required"],
    ["delete_model", "user", null, "succeeded", null],
  ]);
  expect(db.serialize().includes("hunter2")).toBe(false);
});

test("a plug-in uses the server's tools and its own, but not those of others", async () => {
  const { db, runPlugin, showPage, logs } = await openTools();
  const askAsPlugin = await runPlugin({ id: "tidier", permissions: ["agent:tools"] });
  await runPlugin({ id: "printer" });
  storePluginTool(db, "tidier", "sort", { description: "Sorts" });
  storePluginTool(db, "printer", "print", { description: "Prints", effect: "physical" });
  showPage((args) => ({ result: { sorted: args } }));
  const answers = [
    await askAsPlugin("POST /api/agent/tools/get_stats", {}),
    await askAsPlugin("POST /api/agent/tools/tidier:sort", { by: "name" }),
    await askAsPlugin("POST /api/agent/tools/printer:print", {}),
    await askAsPlugin("POST /api/agent/tools/printer:print/preview", {}),
  ];
  expect(answers.map(({ status }) => status)).toEqual([200, 200, 403, 403]);
  expect(answers[1]!.body.result).toEqual({ sorted: { by: "name" } });
  const refusal = `Plugin "tidier" cannot call another plugin's tool.`;
  expect(answers[2]!.body).toEqual({ error: refusal, code: null, detail: null });
  expect(logs()).toEqual([
    ["get_stats", "plugin", "tidier", "succeeded", null],
    ["tidier:sort", "plugin", "tidier", "succeeded", null],
    ["printer:print", "plugin", "printer", "blocked", refusal],
  ]);
  expect(db.prepare("SELECT count(*) FROM agent_tool_confirmations").pluck().get()).toBe(0);
});

test("a plug-in's tool needs the window, and its failure is the caller's to hear", async () => {
  const { db, call, refused, runPlugin, showPage } = await openTools();
  await runPlugin({ id: "tidier" });
  storePluginTool(db, "tidier", "sort", { description: "Sorts" });
  expect((await call("tidier:sort")).status).toBe(503);
  showPage(() => ({ result: null, error: { message: "Nothing to sort", code: "EMPTY", statusCode: 409 } }));
  const failure = { status: 409, body: { error: "Nothing to sort", code: "EMPTY", detail: null } };
  expect(await call("tidier:sort")).toMatchObject(failure);
  showPage(() => ({ error: {} }));
  expect(await call("tidier:sort")).toMatchObject({ status: 500, body: { error: "Plugin tool failed", code: null } });
  refused.add("tidier");
  expect(await call("tidier:sort")).toMatchObject({ status: 404, body: { error: "Tool 'tidier:sort' not found" } });
});

test("the list has all tools with their risks, and those that an older release has kept", async () => {
  const { db, ask, call, runPlugin } = await openTools();
  for (const id of ["tidier", "off"]) await runPlugin({ id });
  storePluginTool(db, "tidier", "sort", { description: "Sorts", effect: "network" });
  storePluginTool(db, "off", "rest", { description: "Rests" });
  db.exec("UPDATE plugin_registry SET enabled = 0 WHERE pluginId = 'off'");
  const older = [
    { name: "tidier:sort", description: "Old" },
    { name: "tidier:count", description: "Counts" },
    { name: "?" },
  ];
  db.prepare("INSERT INTO plugin_storage (pluginId, key, value) VALUES ('tidier', '__tools__', ?)").run(
    JSON.stringify(older),
  );
  const { tools } = (await ask("GET /api/agent/tools")).body;
  expect(tools[0]).toMatchObject({ name: "search_models", source: "builtin", riskLevel: "L0", mcpExposed: true });
  expect(tools.slice(-2)).toMatchObject([
    { name: "tidier:sort", description: "Sorts", source: "plugin", riskLevel: "L3", mcpExposed: false },
    { name: "tidier:count", pluginId: "tidier", legacy: true, riskLevel: "L2" },
  ]);
  expect((await call("tidier:count/preview", { a: 1 })).body).toMatchObject({
    args: { a: 1 },
    toolSpec: { name: "tidier:count" },
    policyMode: "PROPOSE",
    requiresConfirmation: false,
    sideEffects: "write-or-external",
  });
  expect(await call("constructor")).toMatchObject({ status: 404 });
});

test("each tool of the server has a risk: without one, a deletion would run unasked", () => {
  const library = openAssetLibrary();
  const tools = { ...createBuiltinTools(library), ...createProductTools(library) };
  expect(Object.keys(tools).sort()).toEqual(Object.keys(BUILTIN_TOOL_RISK).sort());
});

test("a tool whose arguments nobody can read isn't run, and the answer names the missing header", async () => {
  const { toolGateway, ...ctx } = await openTools();
  const address = await serveRoutes((app) => registerAgentToolRoutes(app, { ...ctx, toolGateway }));
  const call = async (init: RequestInit) => {
    const answer = await fetch(`${address}/api/agent/tools/search_models`, { method: "POST", ...init });
    return { status: answer.status, text: await answer.text() };
  };
  addAsset(ctx.db, { id: "a", name: "Dragon" });
  const body = '{"q":"Lamp"}';
  for (const type of ["application/x-www-form-urlencoded", "text/plain;charset=UTF-8"]) {
    const refused = await call({ body, headers: { "Content-Type": type } }); // the first one is what curl sends
    expect(refused).toEqual({ status: 415, text: expect.stringContaining("Content-Type: application/json") });
  }
  const headers = { "Content-Type": "application/json; charset=utf-8" };
  expect(JSON.parse((await call({ body, headers })).text).result.count).toBe(0);
  expect(JSON.parse((await call({})).text).result.count).toBe(1);
});

test("what a tool refuses is answered, what it can't do at all has failed", async () => {
  const { call, logs } = await openTools();
  const refusal = { ok: true, result: { ok: false, error: "Asset not found" } };
  expect(await call("asset.analyze", { assetId: "none" })).toMatchObject({ status: 200, body: refusal });
  const failure = { error: "Model not found", code: null, detail: null };
  expect(await call("get_model", { id: "none" })).toMatchObject({ status: 400, body: failure });
  expect(logs().map((row) => (row as unknown[]).at(3))).toEqual(["succeeded", "failed"]);
});
