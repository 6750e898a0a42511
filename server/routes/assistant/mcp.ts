import { existsSync } from "node:fs";
import { join, sep } from "node:path";
import type { Database } from "better-sqlite3";
import type { Express } from "express";
import type { RouteContext } from "../../route-context.ts";

const HEARTBEAT_VALID_MS = 90_000;
const UNAVAILABLE = { available: false, code: "PACKAGED_MCP_UNAVAILABLE" };

/** Tells the user how an outside assistant starts the program that serves it, and whether one is connected. */
export function registerMcpRoutes(app: Express, ctx: Pick<RouteContext, "db" | "DATA_DIR" | "SCRIPT_DIR">): void {
  const { db, DATA_DIR, SCRIPT_DIR } = ctx;
  const mcpServerPath = join(SCRIPT_DIR, "assistant", "mcp-server.js");
  const canStart = !SCRIPT_DIR.split(sep).some((segment) => segment.endsWith(".asar")) && existsSync(mcpServerPath);

  app.get("/api/mcp/config", (_req, res) => {
    if (!canStart) {
      res.json(UNAVAILABLE);
      return;
    }
    // Started by its name, Node may be missing there, or be one that can't load the database.
    const plivora = { command: process.execPath, args: [mcpServerPath], env: { PLIVORA_DATA_DIR: DATA_DIR } };
    res.json({ available: true, mcpServerPath, dataDir: DATA_DIR, snippet: { mcpServers: { plivora } } });
  });

  app.get("/api/mcp/status", (_req, res) => {
    if (!canStart) {
      res.json({ ...UNAVAILABLE, connected: false, lastSeenAt: null });
      return;
    }
    const lastSeenAt = readHeartbeat(db);
    const connected = lastSeenAt !== null && Date.now() - Date.parse(lastSeenAt) < HEARTBEAT_VALID_MS;
    res.json({ connected, lastSeenAt });
  });
}

/** The table is missing until an outside assistant has come once. */
function readHeartbeat(db: Database): string | null {
  try {
    const row = db.prepare<[], { lastSeenAt: string }>("SELECT lastSeenAt FROM mcp_heartbeat WHERE id = 1").get();
    return row?.lastSeenAt ?? null;
  } catch {
    return null;
  }
}
