// How long a worker that asks for a task keeps the server busy while 100,000 analyses wait, beside an empty queue.
// Run after a build: node bench/task-lease.mjs
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import Database from "better-sqlite3";
import { createCapabilityRuntime } from "../dist/server/tasks/capability-runtime.js";
import { addJob } from "../dist/server/tasks/job-queue.js";
import { createSampleLibrary } from "./sample-library.mjs";

const ANALYSES = 100_000;
/**
 * Must stay even, because medianMs uses half of it as an index; an odd number would give a
 * fraction and so undefined.
 */
const RUNS = 300;

const dataDir = mkdtempSync(join(tmpdir(), "plivora-bench-"));
await createSampleLibrary(dataDir, { assets: 0 });
const db = new Database(join(dataDir, "plivora.db"));
try {
  const runtime = createCapabilityRuntime({ db });
  // The worker offers only image.watermark, while the jobs that fill the queue are of the type
  // analyze_asset.
  runtime.registerWorker({ workerId: "w", capabilities: [{ capability: "image.watermark" }] });
  // Has to come before the queue is filled, as it is what the later times are compared with.
  const empty = measure(runtime);
  const payload = { filePath: join(dataDir, "downloads/model.stl"), mimeType: "model/stl", assetType: "3d_model" };
  // One transaction for all of the jobs spares a commit for each.
  db.transaction(() => {
    for (let number = 0; number < ANALYSES; number++)
      addJob(db, { type: "analyze_asset", modelId: `m${number}`, payload });
  })();
  const full = measure(runtime);
  for (const [what, emptyMs] of Object.entries(empty)) {
    const ratio = (full[what] / emptyMs).toFixed(1);
    console.log(
      `${what}: ${emptyMs.toFixed(3)} ms, with ${ANALYSES} analyses waiting ${full[what].toFixed(3)} ms: ${ratio} times`,
    );
  }
} finally {
  db.close();
  rmSync(dataDir, { recursive: true, force: true });
}

function measure(runtime) {
  const lease = () => runtime.leaseTask("w");
  // The members are measured in this order: asking in vain comes first, before any watermark job
  // has been added.
  return {
    "asking in vain": medianMs(lease),
    "getting a task": medianMs(lease, {
      before: () => addJob(db, { type: "image.watermark", payload: {} }),
      // Completing the task with the token of its lease ends it, so that the next run meets only
      // the job that its own `before` adds.
      after: ({ task, lease }) => runtime.completeTask("w", task.taskId, { leaseToken: lease.token }),
    }),
  };
}

/**
 * Only the work itself is timed; `before` and `after` run outside the clock, and `after` gets what
 * the work answered.
 */
function medianMs(work, { before = () => {}, after = () => {} } = {}) {
  const times = [];
  for (let run = 0; run < RUNS; run++) {
    before();
    const start = performance.now();
    const answer = work();
    times.push(performance.now() - start);
    after(answer);
  }
  return times.sort((a, b) => a - b)[RUNS / 2];
}
