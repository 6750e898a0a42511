/*
 * Takes batches of pictures from the queue and writes a watermarked copy of each. The task loop
 * leases a task and hands it to `serve`, which gives `markPictures` two functions for talking to
 * the runtime. Before each picture the lease is renewed, and after it progress is reported. What
 * goes wrong with one picture is noted in the result, while an error outside that step fails the
 * task.
 */
import { basename, dirname, extname, join } from "node:path";
import type { UnknownRecord } from "../../common/exact-record.ts";
import { Failure } from "../../common/failure.ts";
import { freeNameWithNumber } from "../files/free-name.ts";
import { nameOnAnyDisk } from "../files/name-spelling.ts";
import type { TaskProgress } from "../tasks/batch-task.ts";
import type { CapabilityRuntime } from "../tasks/capability-runtime.ts";
import type { WorkerLease } from "../tasks/task-leases.ts";
import { permittedPath } from "./storage-path.ts";
import { createTaskLoop } from "./task-loop.ts";
import { applyWatermarkToFile, outputExtension } from "./watermark-picture.ts";
import { WATERMARK_POSITIONS } from "./watermark-style.ts";

/** What the worker tells whoever waits for the task, and hears from them. */
interface Conversation {
  /**
   * Asked before each picture; on false the batch ends with what it has.
   */
  isStillWanted: () => boolean;
  /**
   * Called outside the `try` around a picture, so an error thrown here ends the whole batch.
   */
  report: (progress: TaskProgress) => void;
}

const WORKER_ID = "local.watermark-worker";
const INTERVAL_MS = 750;
/**
 * Since the lease is renewed before each picture, these five minutes have to suffice for one
 * picture, not for the batch.
 */
const LEASE_SECONDS = 300;

/**
 * The positions come from the list that `readWatermarkStyle` checks against, so the two can't
 * drift apart.
 */
const REGISTRATION = {
  workerId: WORKER_ID,
  name: "Local Watermark Worker",
  resources: { runtime: "in-process", processor: "libvips", local: true },
  capabilities: [
    {
      capability: "image.watermark",
      inputSchema: {
        type: "object",
        required: ["inputPaths"],
        properties: {
          inputPaths: { type: "array", items: { type: "string" }, minItems: 1 },
          text: { type: "string" },
          logoPath: { type: "string" },
          position: { type: "string", enum: WATERMARK_POSITIONS },
          opacity: { type: "number" },
          fontSize: { type: "number" },
          color: { type: "string" },
          logoScale: { type: "number" },
        },
      },
      outputSchema: {
        type: "object",
        properties: { outputDir: { type: "string" }, files: { type: "array" }, failed: { type: "array" } },
      },
    },
  ],
};

const noPictures = () => new Failure(400, "inputPaths must contain at least one image.");

/** Puts watermarks on batches of pictures. It reads and writes only in the folders that are its roots. */
export function createWatermarkWorker(runtime: CapabilityRuntime, { roots }: { roots: readonly string[] }) {
  return createTaskLoop({
    runtime,
    registration: REGISTRATION,
    intervalMs: INTERVAL_MS,
    leaseSeconds: LEASE_SECONDS,
    serve,
    onQueueFailure: ({ message }) => console.warn("[WatermarkWorker] tick failed:", message),
  });

  async function serve({ task: { taskId, payload }, lease }: WorkerLease, fail: (error: string) => Promise<void>) {
    const proof = { leaseToken: lease.token };
    const renewal = { ...proof, leaseSeconds: LEASE_SECONDS };
    try {
      // `total` is needed for the last progress and is kept out of the stored result.
      const { total, ...result } = await markPictures((payload ?? {}) as UnknownRecord, roots, {
        // One call does two things: it prolongs the lease and tells whether someone wants the task
        // cancelled.
        isStillWanted: () => !runtime.renewLease(WORKER_ID, taskId, renewal).cancelRequested,
        report: (progress) => runtime.updateProgress(WORKER_ID, taskId, { ...proof, progress }),
      });
      const progress = { done: total, total, percent: 100 };
      runtime.completeTask(WORKER_ID, taskId, { ...proof, result, progress });
      return { completed: true, taskId };
    } catch (error) {
      // `fail` swallows its own errors, so `serve` still answers when the lease is gone.
      await fail((error as Error).message);
      return { failed: true, taskId };
    }
  }
}

/** A picture that fails holds up none of the others. */
async function markPictures(payload: UnknownRecord, roots: readonly string[], task: Conversation) {
  // The paths are checked before a picture is touched, so one bad path refuses the whole batch
  // with nothing written.
  const sources = readSources(payload, roots);
  const usualFolder = join(dirname(sources[0]!), "watermarked");
  // With `||` an empty `outputDir` counts as missing, too. The usual folder lies beside the first
  // picture and takes in the copies of the others.
  const outputDir = permittedPath(payload.outputDir || usualFolder, { roots, label: "outputDir", mustExist: false });
  const total = sources.length;
  const files: string[] = [];
  const failed: { input: string; error: string }[] = [];
  for (const [index, source] of sources.entries()) {
    if (!task.isStillWanted()) break;
    // Worked out anew each time because `files` grows: of two sources called "cover.png", the
    // second must not overwrite the copy of the first.
    const destination = freeDestination(outputDir, source, [...sources, ...files]);
    try {
      files.push(await applyWatermarkToFile({ source, destination, payload, roots }));
    } catch (error) {
      failed.push({ input: source, error: (error as Error).message });
    }
    const done = index + 1;
    task.report({ done, total, percent: Math.round((done / total) * 100), currentFile: basename(source) });
  }
  // If nothing was written and something failed, the first error becomes the task's. A batch
  // cancelled before its first picture has no failures, so it completes with empty lists.
  if (files.length === 0 && failed[0]) throw new Error(failed[0].error);
  return { outputDir, files, failed, total };
}

function readSources(payload: UnknownRecord, roots: readonly string[]): string[] {
  const paths = payload.inputPaths ?? payload.images ?? payload.sourcePaths;
  if (!Array.isArray(paths) || paths.length === 0) throw noPictures();
  // The label says `inputPaths` even when the paths came under an older name; the index counts
  // from 0.
  return paths.map((path, index) => permittedPath(path, { roots, label: `inputPaths[${index}]` }));
}

/** Replaces what an earlier batch has written, but neither a picture of this batch nor one of its results. */
function freeDestination(folder: string, source: string, taken: readonly string[]): string {
  // The ending follows the format of the copy: "a.gif" becomes "a_watermarked.jpg".
  const name = `${basename(source, extname(source))}_watermarked${outputExtension(source)}`;
  // Only the given paths count as taken, not what lies in the folder, which is why an earlier
  // batch's copy is replaced.
  const isTaken = (name: string) => taken.some((path) => nameOnAnyDisk(path) === nameOnAnyDisk(join(folder, name)));
  return join(folder, freeNameWithNumber(name, isTaken));
}
