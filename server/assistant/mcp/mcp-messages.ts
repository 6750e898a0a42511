import type { Database } from "better-sqlite3";
import { recordOrEmpty, type UnknownRecord } from "../../../common/exact-record.ts";
import { MCP_TOOLS } from "./mcp-tools.ts";

/** A request; without an id nobody waits for an answer. */
interface Message extends UnknownRecord {
  id?: unknown;
  method?: unknown;
  params?: unknown;
}

interface Connection {
  db: Database;
  /** Sends a message to the client. */
  send(message: object): void;
  log(level: LogLevel, text: string): void;
}

export type LogLevel = "INFO" | "DEBUG" | "ERROR";

/** An answer that says what is wrong with a request. */
class RefusedRequest extends Error {
  readonly code: number;

  constructor(code: number, message: string) {
    super(message);
    this.code = code;
  }
}

const WELCOME = {
  protocolVersion: "2024-11-05",
  capabilities: { tools: {} },
  serverInfo: { name: "Plivora", version: "2.0.0" },
};
const TOOL_LIST = { tools: MCP_TOOLS.map(({ run: _, ...tool }) => tool) };
const LOGGED_LENGTH = 80;

/** Answers an outside assistant, one line after the other. Nothing on one line affects the next. */
export function createMessageHandler({ db, send, log }: Connection) {
  recordHeartbeat(null);
  return handleLine;

  function handleLine(line: string): void {
    const text = line.trim();
    if (!text) return;
    let message: Message;
    try {
      message = JSON.parse(text);
    } catch (error) {
      log("ERROR", `JSON parse error: ${(error as Error).message} — line: ${text.slice(0, LOGGED_LENGTH)}`);
      sendError(null, -32700, "Parse error");
      return;
    }
    handleRequest(message);
  }

  function handleRequest(message: Message): void {
    if (message?.jsonrpc !== "2.0") {
      sendError(message?.id ?? null, -32600, "Invalid JSON-RPC version");
      return;
    }
    const { id, method } = message;
    const isAwaited = "id" in message;
    recordHeartbeat(new Date().toISOString());
    try {
      log("DEBUG", `← ${method} (id=${id})`); // what is no text may have no form as one
      const result = answer(message);
      if (isAwaited && result) send({ jsonrpc: "2.0", id, result });
    } catch (error) {
      const { message: reason } = error as Error;
      const isRefused = error instanceof RefusedRequest;
      if (!isRefused) log("ERROR", `Unhandled error in handleRequest: ${reason}`);
      if (!isAwaited) return;
      if (isRefused) sendError(id, error.code, reason);
      else sendError(id, -32603, "Internal error", reason);
    }
  }

  function answer({ method, params }: Message): object | undefined {
    if (method === "initialize") return WELCOME;
    if (method === "initialized") return undefined;
    if (method === "tools/list") return TOOL_LIST;
    if (method === "tools/call") return callTool(recordOrEmpty(params));
    if (method === "ping") return {};
    throw new RefusedRequest(-32601, `Method not found: ${method}`);
  }

  function callTool({ name, arguments: args }: UnknownRecord): object {
    const tool = MCP_TOOLS.find((one) => one.name === name);
    if (!tool) throw new RefusedRequest(-32601, `Unknown tool: ${name}`);
    const say = (text: string, isError: boolean) => ({ content: [{ type: "text", text }], isError });
    try {
      return say(JSON.stringify(tool.run(db, recordOrEmpty(args)), null, 2), false);
    } catch (error) {
      const { message } = error as Error;
      log("ERROR", `Tool ${name} failed: ${message}`);
      return say(`Error: ${message}`, true);
    }
  }

  /** Tells the desktop's settings that somebody is connected. Without it, everything else works all the same. */
  function recordHeartbeat(lastSeenAt: string | null): void {
    try {
      db.exec("CREATE TABLE IF NOT EXISTS mcp_heartbeat (id INTEGER PRIMARY KEY CHECK (id = 1), lastSeenAt TEXT)");
      if (!lastSeenAt) return;
      db.prepare(`
        INSERT INTO mcp_heartbeat (id, lastSeenAt) VALUES (1, ?)
        ON CONFLICT (id) DO UPDATE SET lastSeenAt = excluded.lastSeenAt
      `).run(lastSeenAt);
    } catch {
      // The library may be busy for long.
    }
  }

  function sendError(id: unknown, code: number, message: string, data?: string): void {
    send({ jsonrpc: "2.0", id, error: { code, message, data } });
  }
}
