import { tmpdir } from "node:os";
import { join } from "node:path";
import { StringDecoder } from "node:string_decoder";
import { fileURLToPath } from "node:url";
import Database from "better-sqlite3";
import { outliveTerminal } from "../core/closed-terminal.ts";
import { sqliteFilename } from "../db/sqlite-filename.ts";
import { isWithin } from "../files/contained-path.ts";
import { createMessageHandler, type LogLevel } from "./mcp/mcp-messages.ts";

// A program of its own, which an outside assistant starts and talks to on standard input and output. It opens the library
// beside the running server, so nothing but answers may ever be written to standard output.

outliveTerminal();
process.on("uncaughtException", ({ message, stack }) => log("ERROR", `Uncaught exception: ${message}\n${stack}`));

const dataDir = chooseDataFolder();
const db = openDatabase(join(dataDir, "plivora.db"));
for (const signal of ["SIGINT", "SIGTERM"]) {
  process.on(signal, () => {
    db.close();
    process.exit();
  });
}
const handleLine = createMessageHandler({ db, log, send: (message) => console.log(JSON.stringify(message)) });
readLines(handleLine, () => {
  log("INFO", "stdin closed, shutting down");
  db.close();
  // Once the last answer is out. What nobody reads of the log would keep the program for ever.
  process.stdout.write("", () => process.exit());
});
log("INFO", `Plivora MCP server ready. DATA_DIR=${dataDir}`);

function chooseDataFolder(): string {
  const { PLIVORA_DATA_DIR, PORTABLE_EXECUTABLE_DIR } = process.env;
  const programFolder = fileURLToPath(new URL(".", import.meta.url));
  // A program that unpacks itself does so into the system's folder for temporary files.
  const ownFolder = isWithin(tmpdir(), programFolder) ? process.cwd() : programFolder;
  return PLIVORA_DATA_DIR || PORTABLE_EXECUTABLE_DIR || ownFolder;
}

function openDatabase(path: string): Database.Database {
  try {
    const opened = new Database(sqliteFilename(path));
    opened.pragma("busy_timeout = 5000");
    opened.pragma("journal_mode = WAL");
    opened.pragma("foreign_keys = ON");
    log("INFO", `Opened DB: ${path}`);
    return opened;
  } catch (error) {
    log("ERROR", `Failed to open DB: ${(error as Error).message}`);
    process.exit(1);
  }
}

/** Only line feeds end a line: JSON may hold other signs that are taken for ends elsewhere. */
function readLines(onLine: (line: string) => void, onEnd: () => void): void {
  const decoder = new StringDecoder("utf8");
  let unfinished = "";
  process.stdin.on("data", (chunk: Buffer) => {
    const lines = (unfinished + decoder.write(chunk)).split("\n");
    unfinished = lines.pop()!;
    lines.forEach(onLine);
  });
  process.stdin.on("end", onEnd);
}

/** Clients may never read the log, so what finds no room is left out, and single messages stand in it only on request. */
function log(level: LogLevel, text: string): void {
  if (process.stderr.writableNeedDrain || (level === "DEBUG" && !process.env.PLIVORA_MCP_DEBUG)) return;
  console.error(`[Plivora MCP] [${level}] ${text}`);
}
