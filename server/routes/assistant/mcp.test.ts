/*
 * Checks what the two MCP routes answer, once for a program that can be started and once for one
 * below an .asar folder. Both tests serve the routes over HTTP from a new folder that holds a
 * program file, and read the answers as JSON.
 */
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { openTestLibrary } from "../../../testing/library.ts";
import { serveRoutes } from "../../../testing/served-app.ts";
import { registerMcpRoutes } from "./mcp.ts";

/**
 * The program file exists in both tests, so that below app.asar it is the path alone that makes it
 * unavailable.
 */
async function startMcp(programFolder: string) {
  const db = openTestLibrary();
  const SCRIPT_DIR = join(createTestFolder(), programFolder);
  const program = putFile(join(SCRIPT_DIR, "assistant", "mcp-server.js"));
  const address = await serveRoutes((app) => registerMcpRoutes(app, { db, DATA_DIR: "/data", SCRIPT_DIR }));
  const ask = async (path: string) => (await fetch(address + path)).json();
  return { db, program, ask };
}

test("an assistant counts as connected for 90 seconds after its last message", async () => {
  const { db, program, ask } = await startMcp("server");
  expect(await ask("/api/mcp/config")).toMatchObject({
    available: true,
    snippet: {
      mcpServers: { plivora: { command: process.execPath, args: [program], env: { PLIVORA_DATA_DIR: "/data" } } },
    },
  });
  expect(await ask("/api/mcp/status")).toEqual({ connected: false, lastSeenAt: null });
  // The test library has no such table, which is why the status above is null. The row needs the
  // id 1, by which the route looks it up.
  db.exec(
    "CREATE TABLE mcp_heartbeat (id INTEGER PRIMARY KEY, lastSeenAt TEXT); INSERT INTO mcp_heartbeat VALUES (1, '')",
  );
  // Just Date is replaced, because the requests below go over real HTTP and need working timers.
  // The route runs in this process and so reads the same halted clock.
  vi.useFakeTimers({ toFake: ["Date"] }); // it doesn't go on by itself
  onTestFinished(() => void vi.useRealTimers());
  // The limit is 90,000 ms: an age of 89,000 lies below it, 91,000 doesn't.
  for (const [seconds, connected] of [
    [89, true],
    [91, false],
  ] as const) {
    const lastSeenAt = new Date(Date.now() - seconds * 1000).toISOString();
    db.prepare("UPDATE mcp_heartbeat SET lastSeenAt = ?").run(lastSeenAt);
    expect(await ask("/api/mcp/status")).toEqual({ connected, lastSeenAt });
  }
});

test("a program packed into the desktop's archive can't be started from outside", async () => {
  const { ask } = await startMcp("app.asar/server");
  const unavailable = { available: false, code: "PACKAGED_MCP_UNAVAILABLE" };
  expect(await ask("/api/mcp/config")).toEqual(unavailable);
  expect(await ask("/api/mcp/status")).toEqual({ ...unavailable, connected: false, lastSeenAt: null });
});
