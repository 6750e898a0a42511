import { type ChildProcessWithoutNullStreams, spawn } from "node:child_process";
import { once } from "node:events";
import { posix, win32 } from "node:path";
import type { Readable, Writable } from "node:stream";
import { type Check, exactRecord, oneOf, plainList, RefusedValue, text } from "../../../common/exact-record.ts";
import { fixedFailures, orFail } from "../../../common/fixed-failures.ts";

/** How the worker program is started: without a shell, without a window, and without anything of our environment. */
export interface LaunchSpecification {
  readonly executablePath: string;
  /** The program's script. */
  readonly args: readonly [string];
  readonly shell: false;
  readonly windowsHide: true;
  readonly stdio: "pipe";
  readonly env: Readonly<Record<string, never>>;
}

export interface OcrProcess {
  readonly stdin: Writable;
  readonly stdout: Readable;
  readonly stderr: Readable;
  /** Answers when the process has ended and all that it wrote has been read; fails when it couldn't be started. */
  readonly completion: Promise<{ exitCode: number | null; signal: string | null }>;
  /** Ends the process and all that it has started. */
  kill(): void;
}

export type SpawnFunction = (
  executablePath: string,
  args: readonly string[],
  options: Omit<LaunchSpecification, "executablePath" | "args"> & { detached: boolean },
) => ChildProcessWithoutNullStreams;

const failures = fixedFailures("ocr_process_factory", {
  spec_invalid: "OCR process factory launch specification is invalid.",
  spawn_failed: "OCR process factory spawn failed.",
  child_invalid: "OCR process factory child is invalid.",
  process_failed: "OCR process factory child process failed.",
});

const isWindows = process.platform === "win32";

/** Written in the plainest way, and without a character that would mean something to a shell. */
export const absolutePath: Check<string> = (value) => {
  const path = text({ minLength: 2, maxLength: 1_024, pattern: /^[^\0\r\n`;&|$<>]*$/ })(value);
  const { isAbsolute, normalize } = path.startsWith("/") ? posix : win32;
  const hasSteps = path.split(/[\\/]/).some((segment) => segment === "." || segment === "..");
  if (!isAbsolute(path) || normalize(path) !== path || hasSteps) throw new RefusedValue();
  return path;
};

const readSpecification = exactRecord<LaunchSpecification>({
  executablePath: absolutePath,
  args: (value) => [absolutePath(plainList(value, 1)[0])],
  shell: oneOf(false),
  windowsHide: oneOf(true),
  stdio: oneOf("pipe"),
  env: exactRecord({}),
});

/** Starts processes. `spawnFn` may put each into some confinement. */
export function createOcrProcessFactory({ spawnFn = spawn }: { spawnFn?: SpawnFunction } = {}) {
  return Object.freeze({ create, metadata });

  function create(specification: LaunchSpecification): OcrProcess {
    const { executablePath, args, ...options } = orFail(failures.spec_invalid, () => readSpecification(specification));
    const child = orFail(
      failures.spawn_failed,
      // A group of its own, so that it can be ended with all that it has started.
      () => spawnFn(executablePath, args, { ...options, detached: !isWindows }),
    );
    return watch(child);
  }

  function metadata() {
    return Object.freeze({ adapterId: "ocr.host.child-process", stdio: "pipe" });
  }
}

function watch(child: ChildProcessWithoutNullStreams): OcrProcess {
  // An error that nobody listens for would end this program: of the process, or of a request that it ended without reading.
  child.on("error", () => {});
  child.stdin?.on("error", () => {});
  // Where the system can't open any more files, there is a child without streams.
  if (!child.stdin) throw failures.child_invalid();

  let groupId = child.pid;
  child.once("close", () => {
    groupId = undefined; // the number may soon be another's
  });
  const { stdin, stdout, stderr } = child;
  return { stdin, stdout, stderr, completion: completionOf(child), kill };

  function kill(): void {
    if (groupId === undefined) return;
    // What hangs may not react to a polite signal.
    if (isWindows || !endGroup(groupId)) child.kill("SIGKILL");
  }
}

/** False where there is no such group: `spawnFn` may have left the process in ours, or all of it has ended. */
function endGroup(groupId: number): boolean {
  try {
    return process.kill(-groupId, "SIGKILL");
  } catch {
    return false;
  }
}

async function completionOf(child: ChildProcessWithoutNullStreams) {
  try {
    const [exitCode, signal] = await once(child, "close");
    return { exitCode, signal };
  } catch {
    throw failures.process_failed();
  }
}
