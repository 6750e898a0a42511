import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { environmentForOutsidePrograms } from "../core/outside-programs.ts";

export interface ProgramLimits {
  timeoutMs: number;
  /** For its output and for its messages. */
  maxBytes: number;
}

/**
 * Runs an installed program to its end and answers its output. Fails when it isn't installed, when it reports a failure,
 * and when it exceeds a limit, which ends it.
 */
export async function runProgram(
  name: string,
  args: string[],
  { timeoutMs, maxBytes }: ProgramLimits,
): Promise<Buffer> {
  const running = promisify(execFile)(name, args, {
    encoding: "buffer",
    env: environmentForOutsidePrograms(),
    killSignal: "SIGKILL", // a program that hangs may not react to a polite one
    maxBuffer: maxBytes,
    timeout: timeoutMs,
    windowsHide: true,
  });
  running.child.stdin?.end(); // nobody is there to answer questions
  return (await running).stdout;
}
