import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { text } from "node:stream/consumers";
import { environmentForOutsidePrograms } from "../../../../server/core/outside-programs.ts";
import type { Ask } from "./question.ts";

const notShown = (reason: string) => new Error(`This system couldn't show a question. ${reason}`.trim());

/** Has a program show questions: it gets one as its last argument, and prints the answer, both in JSON. */
export function askProgram(program: string, args: readonly string[]): Ask {
  return async (question, signal) => {
    const { exitCode, output, errors } = await runDialog(program, [...args, JSON.stringify(question)], signal);
    if (signal?.aborted) return [];
    if (exitCode !== 0) throw notShown(errors.trim());
    return JSON.parse(output);
  };
}

/** Runs a program that shows one dialog. It ends when nobody waits for it any more. */
export async function runDialog(program: string, args: readonly string[], signal?: AbortSignal) {
  // Without "windowsHide", which would hide the dialog, too.
  const dialog = spawn(program, args, { env: environmentForOutsidePrograms(), stdio: ["ignore", "pipe", "pipe"] });
  const forget = endWhenUnwanted(dialog, signal);
  try {
    const [[exitCode], output, errors] = await Promise.all([
      once(dialog, "close") as Promise<[number | null]>,
      text(dialog.stdout),
      text(dialog.stderr),
    ]);
    return { exitCode, output, errors };
  } finally {
    forget();
  }
}

function endWhenUnwanted(child: ChildProcess, signal?: AbortSignal): () => void {
  const kill = () => void child.kill();
  if (signal?.aborted) kill();
  signal?.addEventListener("abort", kill);
  process.on("exit", kill); // on Windows the child also ends when this process is killed
  return () => process.off("exit", kill);
}
