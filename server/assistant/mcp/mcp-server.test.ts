import { spawn } from "node:child_process";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import Database from "better-sqlite3";
import { expect, test, vi } from "vitest";
import { afterUse } from "../../../testing/after-use.ts";
import { addAsset } from "../../../testing/assets.ts";
import { createTestFolder } from "../../../testing/folders.ts";
import { openTestLibrary } from "../../../testing/library.ts";
import { createLogs } from "../../core/logs.ts";
import { builtFolder } from "../../files/built.ts";
import { createMessageHandler } from "./mcp-messages.ts";
import { followOutsideAssistants } from "./outside-changes.ts";

// biome-ignore lint/suspicious/noExplicitAny: answers are only compared
type Answer = any;

function openConnection() {
  const db = openTestLibrary();
  db.pragma("foreign_keys = ON");
  const sent: Answer[] = [];
  const handleLine = createMessageHandler({ db, send: (message) => sent.push(message), log() {} });
  const call = (name: string, args?: object): Answer => {
    handleLine(JSON.stringify({ jsonrpc: "2.0", id: 1, method: "tools/call", params: { name, arguments: args } }));
    const { content, isError } = sent.pop().result;
    return isError ? content[0].text : JSON.parse(content[0].text);
  };
  return { db, sent, handleLine, call };
}

const lines: [line: string, answer: object | undefined][] = [
  ["no JSON", { id: null, error: { code: -32700, message: "Parse error" } }],
  ["null", { id: null, error: { code: -32600, message: "Invalid JSON-RPC version" } }],
  ['[{"jsonrpc":"2.0"}]', { id: null, error: { code: -32600, message: "Invalid JSON-RPC version" } }],
  ['{"jsonrpc":"1.0","id":7}', { id: 7, error: { code: -32600, message: "Invalid JSON-RPC version" } }],
  ['{"jsonrpc":"2.0","id":"a","method":"ping"}', { id: "a", result: {} }],
  ['{"jsonrpc":"2.0","id":1,"method":"resources/list"}', { id: 1, error: { code: -32601 } }],
  ['{"jsonrpc":"2.0","id":1,"method":{"toString":0}}', { id: 1, error: { code: -32603, message: "Internal error" } }],
  ['{"jsonrpc":"2.0","id":1,"method":"tools/call","params":{"name":"rm"}}', { error: { message: "Unknown tool: rm" } }],
  ['{"jsonrpc":"2.0","method":"notifications/initialized"}', undefined],
  ["  ", undefined],
];
for (const [line, answer] of lines) {
  test(`the line ${line} is answered with ${JSON.stringify(answer)}`, () => {
    const { db, sent, handleLine } = openConnection();
    handleLine(line);
    expect(sent).toMatchObject(answer ? [{ jsonrpc: "2.0", ...answer }] : []);
    const isHeard = line.includes('"2.0"') && !line.startsWith("[");
    expect(db.prepare("SELECT count(*) FROM mcp_heartbeat").pluck().get()).toBe(Number(isHeard));
  });
}

test("an asset is made, changed and moved to the trash as the server would do it", () => {
  const { db, call } = openConnection();
  db.exec("INSERT INTO collections (id, name) VALUES ('one', 'One'), ('two', 'Two')");
  const { id, ...made } = call("create_model", { name: "Lamp", tags: ["A", " a ", ""] });
  expect(made).toMatchObject({ name: "Lamp", tags: ["a"], source: "agent", version: 1 });
  expect(db.prepare("SELECT code, tags FROM models").get()).toEqual({
    code: expect.stringMatching(/^3D-[A-Z2-9]{4}-[A-Z2-9]{4}$/),
    tags: '["A"," a ",""]',
  });

  expect(call("create_model", { name: 2024, tags: "lamp" })).toMatchObject({ name: "2024", tags: ["lamp"] });
  db.exec("DELETE FROM models WHERE name = '2024'");

  expect(call("update_model", { id })).toMatchObject({ version: 1 });
  call("update_model", { id, collectionId: "one" });
  const changed = { id, rating: 9, collectionId: "two", notes: "bright" };
  expect(call("update_model", changed)).toMatchObject({ ...changed, rating: 5, tags: ["a"], version: 3 });
  expect(call("update_model", { id, name: "Wall lamp", collectionId: "Two" })).toMatch(
    /^Error: No collection has the id "Two"/,
  );
  expect(call("get_model", { id })).toMatchObject({ name: "Lamp", collectionId: "two", version: 3 });
  expect(db.prepare("SELECT collectionId FROM model_collections").pluck().all()).toEqual(["two"]);
  // By these, the undo of an import sees that somebody has worked on the asset, and the server that it has changed.
  const work = db.prepare(
    "SELECT id FROM audit_log WHERE resource = 'models' AND action = 'WORKED_ON' AND resourceId = ?",
  );
  expect(work.all(id)).toHaveLength(3);

  expect(call("delete_model", { id })).toEqual({ ok: true, id, name: "Lamp" });
  expect(call("delete_model", { id })).toBe(`Error: Model not found: ${id}`);
  expect(call("get_stats")).toMatchObject({ total: 0, topTags: [{ tag: "a", count: 1 }] });
});

test("assets are searched by words, tags, source and rating", () => {
  const { db, call } = openConnection();
  addAsset(db, {
    id: "a",
    name: "Wall a-b",
    tags: ["Home", "light"],
    source: "local",
    rating: 4,
    addedAt: "2026-01-01",
  });
  addAsset(db, { id: "b", name: "lamp", notes: "for the wall", rating: 2, addedAt: "2026-01-02" });
  addAsset(db, { id: "c", name: "LAMP ", addedAt: "2026-01-03" });
  addAsset(db, { id: "d", name: "wall", deleted: true });
  const find = (args: object) => call("search_models", args).models.map((model: { id: string }) => model.id);
  expect(find({ query: "wall" })).toEqual(["b", "a"]);
  expect(find({ query: "a-b" })).toEqual(["a"]);
  expect(find({ tags: ["HOME", "light"] })).toEqual(["a"]);
  expect(find({ source: "local", rating_min: 3 })).toEqual(["a"]);
  expect(find({ sort: "rating", limit: -3 })).toEqual(["a"]);
  db.exec("UPDATE models SET rating = NULL WHERE id = 'c'");
  expect(find({ rating_min: 0 })).toEqual(["c", "b", "a"]);
  expect(call("find_duplicates")).toMatchObject({
    total: 1,
    duplicates: [{ count: 2, models: [{ id: "b" }, { id: "c" }] }],
  });
  db.exec("UPDATE models SET storageMode = 'index' WHERE id = 'c'");
  expect(call("find_duplicates")).toMatchObject({ total: 0 });
});

test("the program answers each line when it is complete, and ends with its input though nobody reads its log", async () => {
  const dataDir = createTestFolder();
  await openTestLibrary().backup(join(dataDir, "plivora.db"));
  const path = fileURLToPath(new URL("server/assistant/mcp-server.js", builtFolder));
  const program = spawn(process.execPath, [path], { env: { ...process.env, PLIVORA_DATA_DIR: dataDir } });
  afterUse(() => program.kill());
  let output = "";
  program.stdout.setEncoding("utf8").on("data", (text) => {
    output += text;
  });
  const answered = () =>
    output
      .split("\n")
      .slice(0, -1)
      .map((line) => JSON.parse(line).id);
  program.stdin.write('{"jsonrpc":"2.0","id":1,"method":"ping"}\n{"jsonrpc":"2.0","id":');
  await vi.waitFor(() => expect(answered()).toEqual([1]), { timeout: 300_000 });
  const faultCount = 5000; // their notes are more than the way out holds
  program.stdin.end(`2,"method":"ping"}\n${"no JSON\n".repeat(faultCount)}`);
  const exitCode = await new Promise((done) => program.on("close", done));
  expect(answered()).toEqual([1, 2, ...Array(faultCount).fill(null)]);
  expect(exitCode).toBe(0);
  const db = new Database(join(dataDir, "plivora.db"));
  expect(db.prepare("SELECT count(*) FROM mcp_heartbeat").pluck().get()).toBe(1);
  db.close();
});

test("the server hears at once of all that an assistant has changed, and of nothing else", async () => {
  vi.useFakeTimers();
  const { db, call } = openConnection();
  const [writeMetadata, emitEvent] = [vi.fn(), vi.fn()];
  call("create_model", { name: "Before" });
  const stop = followOutsideAssistants({ db, writeMetadata, emitEvent });
  const ids = ["Lamp", "Vase"].map((name) => call("create_model", { name }).id);
  call("update_model", { id: ids[0], notes: "bright" });
  createLogs(db).auditLog(null, "UPDATE", "models", "other");
  await vi.advanceTimersByTimeAsync(5_000);
  stop();
  vi.useRealTimers();
  const [, actor, , told] = emitEvent.mock.calls[0]!;
  expect([emitEvent.mock.calls.length, actor.id, told.ids.sort()]).toEqual([1, "mcp", ids.toSorted()]);
  expect(writeMetadata.mock.calls.map(([{ id }]) => id).sort()).toEqual(ids.toSorted());
});
