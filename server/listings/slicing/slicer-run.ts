import { spawn } from "node:child_process";
import { once } from "node:events";
import type { Readable } from "node:stream";
import { environmentForOutsidePrograms } from "../../core/outside-programs.ts";

interface SlicerRun {
  exitCode: number | null;
  output: string;
  messages: string;
}

/** Slicers describe each flaw of a mesh on several lines; the beginning tells enough. */
const MAX_TEXT_CHARACTERS = 100_000;

/**
 * Runs a slicer to its end and answers what it said, whatever its exit code: some report a failure and have sliced all the
 * same. Null when it takes too long, which ends it. Fails when it can't be started.
 */
export async function runSlicerProgram(
  program: string,
  args: readonly string[],
  { timeoutMs, workFolder }: { timeoutMs: number; workFolder?: string },
): Promise<SlicerRun | null> {
  const slicer = spawn(program, args, {
    cwd: workFolder,
    env: environmentForOutsidePrograms(),
    stdio: ["ignore", "pipe", "pipe"],
    windowsHide: true,
  });
  // Where too many files are open it has no streams, and an error that nobody listens for would end the server.
  slicer.on("error", () => {});
  const output = collectText(slicer.stdout);
  const messages = collectText(slicer.stderr);
  try {
    const [exitCode] = await once(slicer, "close", { signal: AbortSignal.timeout(timeoutMs) });
    return { exitCode, output: output(), messages: messages() };
  } catch (error) {
    if ((error as Error).name !== "AbortError") throw error;
    slicer.kill("SIGKILL"); // one that hangs may not react to a polite signal
    return null;
  }
}

/** Reads all, or the program would wait for its reader, and answers the beginning. */
function collectText(stream: Readable): () => string {
  let text = "";
  stream.setEncoding("utf8").on("data", (piece: string) => {
    if (text.length < MAX_TEXT_CHARACTERS) text += piece;
  });
  return () => text;
}
