// Whether 1,000 reads at once are all answered while changes go out on open event streams, and how long the server's
// event loop stands still at most. Run after a build: node bench/concurrent-reads.mjs
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { setTimeout as wait } from "node:timers/promises";
import { isMainThread, parentPort, Worker, workerData } from "node:worker_threads";

const ASSETS = 100_000;
const READS = 1000;
const STREAMS = 20;
const CHANGES = 100;
const PATIENCE_MS = 60_000;

// The clients have a thread of their own, or their work would count as the server's.
if (isMainThread) await serveClients();
else parentPort.postMessage(await readAndListen(workerData));

async function serveClients() {
  const { createSampleLibrary } = await import("./sample-library.mjs");
  const { startServer } = await import("../dist/server/server.js");
  const dataDir = mkdtempSync(join(tmpdir(), "plivora-bench-"));
  await createSampleLibrary(dataDir, { assets: ASSETS });
  const server = await startServer({ port: Number(process.env.PORT) || 3973, dataDir, noAutoOpen: "1" });
  try {
    const delay = monitorEventLoopDelay({ resolution: 1 });
    delay.enable();
    const clients = new Worker(new URL(import.meta.url), { workerData: server.address });
    const [{ failures, readsMs, heard }] = await once(clients, "message");
    delay.disable();
    console.log(
      `\n${READS} reads at once from ${ASSETS} assets: ${failures} failed, all answered in ${readsMs.toFixed(0)} ms`,
    );
    console.log(
      `${CHANGES} changes meanwhile on ${STREAMS} event streams: ${heard} of ${CHANGES * STREAMS} events arrived`,
    );
    console.log(`longest stall of the event loop: ${(delay.max / 1e6).toFixed(0)} ms`);
    if (failures > 0 || heard < CHANGES * STREAMS) process.exitCode = 1;
  } finally {
    await server.stop();
    rmSync(dataDir, { recursive: true, force: true });
  }
}

async function readAndListen(address) {
  const { models } = await (await fetch(`${address}/api/models?limit=${CHANGES}`)).json();
  const streams = await Promise.all(Array.from({ length: STREAMS }, () => fetch(`${address}/api/events/stream`)));
  const listening = streams.map(countChanges);

  const startedAt = performance.now();
  const reads = Array.from({ length: READS }, (_, number) => isAnswered(address + pathOf(number, models)));
  for (const { id } of models) await rate(`${address}/api/models/${id}`);
  const failures = (await Promise.all(reads)).filter((answered) => !answered).length;
  const readsMs = performance.now() - startedAt;

  const heard = (await Promise.all(listening)).reduce((sum, count) => sum + count);
  return { failures, readsMs, heard };
}

/** One read in ten is a page of the library, one its counts; the others are what an open page asks for. */
function pathOf(number, models) {
  const paths = { 0: "/api/models?limit=500", 1: "/api/stats", 2: "/api/events", 3: "/api/collections", 4: "/" };
  return paths[number % 10] ?? `/api/models/${models[number % models.length].id}`;
}

async function isAnswered(url) {
  try {
    const response = await fetch(url);
    await response.arrayBuffer();
    return response.ok;
  } catch {
    return false;
  }
}

async function rate(url) {
  const headers = { "Content-Type": "application/json" };
  const response = await fetch(url, { method: "PATCH", headers, body: JSON.stringify({ rating: 5 }) });
  if (!response.ok) throw new Error(`A change is refused: ${await response.text()}`);
}

/** How many changes arrive until all have, or none has come for a while. */
async function countChanges(stream) {
  const reader = stream.body.pipeThrough(new TextDecoderStream()).getReader();
  let text = "";
  const count = () => text.split('"type":"model.updated"').length - 1;
  while (count() < CHANGES) {
    const chunk = await Promise.race([reader.read(), wait(PATIENCE_MS, null, { ref: false })]);
    if (!chunk?.value) break;
    text += chunk.value;
  }
  reader.cancel();
  return count();
}
