import { spawn } from "node:child_process";
import { once } from "node:events";
import { fileURLToPath } from "node:url";
import { seededRandom } from "./seeded-random.ts";

const projectFolder = fileURLToPath(new URL("..", import.meta.url));

interface KilledRound {
  round: number;
  /** False when the script came to its end first. */
  wasKilled: boolean;
  /** What the script had printed by then. */
  output: string;
}

/**
 * Runs a script again and again, kills it at a random moment each time, and lets the caller check what is left. A few
 * rounds are run, more with PLIVORA_KILL_ROUNDS; PLIVORA_KILL_SEED repeats the moments of another run.
 */
export async function killAtRandomMoments({
  script,
  args = [],
  longestMs,
  check,
}: {
  /**
   * The text of a JavaScript module. Its imports start from the project's folder; of the server it can import only what
   * is built, such as "./dist/server/files/json-file.js".
   */
  script: string;
  /** What the script finds from `process.argv[1]` on. */
  args?: readonly string[];
  /** The latest moment, counted from the script's first output: it prints a line when its work begins. */
  longestMs: number;
  check: (round: KilledRound) => void | Promise<void>;
}): Promise<void> {
  const rounds = Number(process.env.PLIVORA_KILL_ROUNDS) || 3;
  const seed = Number(process.env.PLIVORA_KILL_SEED) || 1;
  const random = seededRandom(seed);
  for (let round = 1; round <= rounds; round++) {
    const delayMs = random() * longestMs;
    const left = await runAndKill(script, args, delayMs);
    try {
      await check({ round, ...left });
    } catch (error) {
      throw new Error(`Round ${round} of seed ${seed}, killed after ${delayMs.toFixed(1)} ms`, { cause: error });
    }
  }
}

async function runAndKill(script: string, args: readonly string[], delayMs: number) {
  // Without "--input-type": the script's worker threads would get the option too, and couldn't start with it.
  const command = ["--eval", script, "--", ...args];
  const child = spawn(process.execPath, command, { cwd: projectFolder, stdio: ["ignore", "pipe", "pipe"] });
  let output = "";
  let errors = "";
  let timer: NodeJS.Timeout | undefined;
  child.stderr.on("data", (piece) => {
    errors += piece;
  });
  child.stdout.on("data", (piece) => {
    output += piece;
    timer ??= setTimeout(() => child.kill("SIGKILL"), delayMs);
  });
  const [exitCode, signal] = await once(child, "close");
  clearTimeout(timer);
  if (exitCode) throw new Error(`The script failed by itself: ${errors}`);
  return { wasKilled: signal === "SIGKILL", output };
}
