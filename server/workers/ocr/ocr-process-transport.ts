/*
 * Runs a process of its own for each request line and turns everything it prints into one result
 * line. A request is checked before anything starts; then the line goes to stdin, and both output
 * streams are read to their end while the exit is awaited. This reading races against a timer, and
 * whatever fails first ends the process. Runs share nothing but the checked options, and whatever
 * fails after the start reaches the caller as a fixed failure of this module.
 */
import type { Readable } from "node:stream";
import { exactRecord, wholeNumber } from "../../../common/exact-record.ts";
import { fixedFailures, orFail } from "../../../common/fixed-failures.ts";
import { absolutePath, type LaunchSpecification, type OcrProcess } from "./ocr-process-factory.ts";
import { createOcrWorkerProtocol, MAX_RESULT_BYTES } from "./ocr-worker-protocol.ts";

export interface OcrProcessOptions {
  /** What runs the worker program, such as Node.js. */
  executablePath: string;
  /** The worker program. */
  scriptPath: string;
  /** How long one request may take. */
  timeoutMs?: number;
  /**
   * In bytes, at most 16 MiB. The line feed that ends the result counts too.
   */
  maxStdoutBytes?: number;
  /**
   * In bytes, at most 1 MiB. Without it the limit is 1,048,576 / 16 = 65,536.
   */
  maxStderrBytes?: number;
}

const MEBIBYTE = 1_048_576;

const MODULE = "ocr_process_transport";
const failures = fixedFailures(MODULE, {
  config_invalid: "OCR process transport configuration is invalid.",
  request_invalid: "OCR process transport request is invalid.",
  process_failed: "OCR process transport process failed.",
  timeout: "OCR process transport timed out.",
  stdout_overflow: "OCR process transport stdout is too large.",
  stderr_overflow: "OCR process transport stderr is too large.",
  utf8_invalid: "OCR process transport output is invalid UTF-8.",
  output_invalid: "OCR process transport output is invalid.",
});

const readOptions = exactRecord(
  { executablePath: absolutePath, scriptPath: absolutePath },
  {
    timeoutMs: wholeNumber(1, 300_000),
    maxStdoutBytes: wholeNumber(1, 16 * MEBIBYTE),
    maxStderrBytes: wholeNumber(1, MEBIBYTE),
  },
);

export type OcrProcessTransport = ReturnType<typeof createOcrProcessTransport>;

/** Has a process of its own answer each request line with a result line. One that doesn't is ended. */
export function createOcrProcessTransport({
  processFactory,
  ...options
}: OcrProcessOptions & { processFactory: (specification: LaunchSpecification) => OcrProcess }) {
  const {
    executablePath,
    scriptPath,
    timeoutMs = 30_000,
    maxStdoutBytes = MAX_RESULT_BYTES,
    maxStderrBytes = MEBIBYTE / 16,
  } = orFail(failures.config_invalid, () => readOptions(options));
  const protocol = createOcrWorkerProtocol();
  return Object.freeze({ run, metadata });

  /** The answer comes without its line feed. */
  async function run(requestLine: string): Promise<string> {
    if (!isRequestLine(requestLine)) throw failures.request_invalid();
    const child = orFail(failures.process_failed, startProcess);
    let timer: NodeJS.Timeout | undefined;
    // Can only fail, never succeed, so the race below has no other good end than a result line.
    const timeLimit = new Promise<never>((_, fail) => {
      timer = setTimeout(() => fail(failures.timeout()), timeoutMs);
    });
    try {
      child.stdin.end(requestLine);
      return await Promise.race([readResultLine(child), timeLimit]);
    } catch (error) {
      child.kill();
      throw isOwnFailure(error) ? error : failures.process_failed();
    } finally {
      // A timer left running would keep Node.js alive for up to `timeoutMs` after the answer.
      clearTimeout(timer);
    }
  }

  function isRequestLine(line: string): boolean {
    try {
      // Only the exact line that the protocol itself would write passes: members in another order,
      // an extra blank or a missing line feed make the two texts differ.
      return protocol.encodeRequest(JSON.parse(line)) === line;
    } catch {
      return false;
    }
  }

  function startProcess(): OcrProcess {
    const args = [scriptPath] as const;
    return processFactory({ executablePath, args, shell: false, windowsHide: true, stdio: "pipe", env: {} });
  }

  async function readResultLine({ stdout, stderr, completion }: OcrProcess): Promise<string> {
    // Both streams are read at once, since a process blocks when a pipe that nobody empties is
    // full. The first failure ends the waiting, so an overflow is told without the exit.
    const [output, messages, { exitCode, signal }] = await Promise.all([
      readAll(stdout, maxStdoutBytes, failures.stdout_overflow),
      readAll(stderr, maxStderrBytes, failures.stderr_overflow),
      completion,
    ]);
    if (exitCode !== 0 || signal !== null) throw failures.process_failed();
    // Messages on stderr are dropped, yet bytes there that aren't UTF-8 still fail the run.
    const [line] = [output, messages].map(decodeText);
    // Exactly one line that isn't empty: "{}\n" gives "{}", while "{}", "{}\r\n" and "{}\n{}\n"
    // are refused.
    if (!/^[^\r\n\0]+\n$/.test(line!)) throw failures.output_invalid();
    return line!.slice(0, -1);
  }

  function metadata() {
    return Object.freeze({ timeoutMs, maxStdoutBytes, maxStderrBytes });
  }
}

async function readAll(stream: Readable, maxBytes: number, overflow: () => Error): Promise<Buffer> {
  const chunks: Buffer[] = [];
  let bytes = 0;
  for await (const chunk of stream) {
    bytes += chunk.length;
    // Counted before the chunk is kept, so no more than `maxBytes` are ever collected; exactly
    // that many still pass.
    if (bytes > maxBytes) throw overflow();
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

function decodeText(bytes: Buffer): string {
  return orFail(failures.utf8_invalid, () => new TextDecoder("utf-8", { fatal: true }).decode(bytes));
}

function isOwnFailure(error: unknown): boolean {
  return String((error as { code?: unknown }).code).startsWith(MODULE);
}
