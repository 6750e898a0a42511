import { statSync } from "node:fs";
import { parentPort, workerData } from "node:worker_threads";
import { encodeMeshPart, type MeshPartsPayload } from "../mesh-parts.ts";
import { ENTRY_MISSING, openPackage } from "./threemf-package.ts";
import { parseThreeMfParts } from "./threemf-parse.ts";
import type { PartsInput, PartsWorkerData } from "./threemf-parts-service.ts";
import type { WorkerTimings } from "./threemf-parts-timing.ts";

const INPUT_CHANGED = "THREEMF_INPUT_CHANGED";

const { id, ...input } = workerData as PartsWorkerData;
const timings: WorkerTimings = { readMs: 0, parseMs: 0, typedArrayMs: 0, base64Ms: 0, jsonMs: 0 };

try {
  const body = await produceBody(input);
  parentPort?.postMessage({ id, body, timings }, [body.buffer]);
} catch (error) {
  parentPort?.postMessage({ id, error: codeOf(error as Error) });
}

/** The mesh parts payload of a package, as the bytes of its JSON text. */
async function produceBody(input: PartsInput): Promise<Uint8Array<ArrayBuffer>> {
  const zip = await timed("readMs", () => open(input));
  enter("parsing");
  // The parser's numbers are encoded where they are: `typedArrayMs`, the time to arrange them, stays 0.
  const parsed = await timed("parseMs", () => parseThreeMfParts(zip, { packed: true }));
  const parts = await timed("base64Ms", () => parsed.map(encodeMeshPart));
  requireUnchanged(input);
  enter("encoding");
  return timed("jsonMs", () => new TextEncoder().encode(JSON.stringify({ parts } satisfies MeshPartsPayload)));
}

async function open(input: PartsInput) {
  requireUnchanged(input);
  enter("reading");
  return openPackage(input);
}

/** Who asked has named the file by its size and time, and keeps the answer under them. */
function requireUnchanged({ path, size, mtimeMs }: PartsInput): void {
  const file = statSync(path);
  if (file.size !== size || file.mtimeMs !== mtimeMs) throw new Error(INPUT_CHANGED);
}

function enter(phase: "reading" | "parsing" | "encoding"): void {
  parentPort?.postMessage({ id, phase });
}

async function timed<Result>(timing: keyof WorkerTimings, work: () => Result | Promise<Result>): Promise<Result> {
  const start = performance.now();
  const result = await work();
  timings[timing] += performance.now() - start;
  return result;
}

function codeOf({ message }: Error): string {
  return message === INPUT_CHANGED || message === ENTRY_MISSING ? message : "THREEMF_PARSE_FAILED";
}
