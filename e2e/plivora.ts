import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { findFreePort } from "../testing/free-port.ts";

interface LaunchOptions {
  /** A folder that outlives the program; without one it gets an empty one, which goes with it. */
  dataFolder?: string;
  env?: Record<string, string>;
  /** The script that starts the server. */
  program?: string;
  /** By default the tests' own output shows what is wrong. */
  stderr?: "pipe" | "inherit";
}

/** Starts the built program in a process of its own. */
export async function startPlivora({
  dataFolder,
  env,
  program = "dist/server/main.js",
  stderr = "inherit",
}: LaunchOptions = {}) {
  const folder = dataFolder ?? mkdtempSync(join(tmpdir(), "plivora-"));
  const port = await findFreePort();
  const child = spawn(process.execPath, [program], {
    env: {
      ...process.env,
      NODE_ENV: "production", // as the commands start it
      PORT: String(port),
      PLIVORA_DATA_DIR: folder,
      PLIVORA_NO_AUTO_OPEN: "1",
      ...env,
    },
    stdio: ["ignore", "pipe", stderr, "ipc"],
  });
  const ended = once(child, "exit");
  await Promise.race([untilListening(child), ended]);
  return { address: `http://127.0.0.1:${port}`, port, dataFolder: folder, process: child, stop };

  /** Ends it as a terminal or the system would; answers the exit code. */
  async function stop(): Promise<number | null> {
    child.kill("SIGTERM");
    const [exitCode] = await ended;
    if (!dataFolder) rmSync(folder, { recursive: true });
    return exitCode;
  }
}

/** The last line of its greeting names the data folder. */
async function untilListening({ stdout }: ChildProcess): Promise<void> {
  const lines = createInterface({ input: stdout! });
  await new Promise<void>((done) => lines.on("line", (line) => line.startsWith("数据目录:") && done()));
}
