import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { outliveTerminal } from "./core/closed-terminal.ts";
import { explainRefusal } from "./core/start-refusal.ts";
import { removeWhenFree } from "./files/held-files.ts";
import { startServer } from "./server.ts";

outliveTerminal();
const { env } = process;
const isTestDb = env.PLIVORA_TEST_DB === "1";
const dataDir = resolve(env.PLIVORA_DATA_DIR || passingDataFolder());

try {
  const server = await startServer({
    port: Number.parseInt(env.PORT ?? "", 10) || 3456,
    host: env.PLIVORA_HOST || undefined,
    dataDir,
    isTestDb,
    writeToken: env.PLIVORA_LOCAL_TOKEN,
    noAutoOpen: env.PLIVORA_NO_AUTO_OPEN,
  });
  // `on`, not `once`: at Ctrl+C the terminal and npm both send the signal
  for (const signal of ["SIGINT", "SIGTERM"]) process.on(signal, () => server.stop().then(() => process.exit()));
} catch (error) {
  console.error(explainRefusal(error, dataDir) ?? error);
  process.exit(1);
}

/** Only a test run may go without a folder of the user's: what it writes is gone when it ends. */
function passingDataFolder(): string {
  if (!isTestDb) throw new Error("PLIVORA_DATA_DIR names no folder: start with `npm start`, which chooses one.");
  const folder = mkdtempSync(join(tmpdir(), "plivora-test-server-"));
  process.on("exit", () => removeWhenFree(folder, { recursive: true }));
  return folder;
}
