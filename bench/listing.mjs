// How long the pictures and the analysis of a listing take for a million triangles, beside reading the same file, and how
// long other requests wait while twenty models are drawn. Run after a build: node bench/listing.mjs
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { writeBinaryStl } from "../dist/server/formats/stl-writer.js";
import { readPrintFacts } from "../dist/server/listings/analysis/print-facts.js";
import { drawModel } from "../dist/server/listings/pictures/model-pictures.js";
import { startServer } from "../dist/server/server.js";
import { wavySurface } from "./sample-mesh.mjs";

const RUNS = 3;
const MODELS = 20;
const IDLE_REQUESTS = 200;

const dataDir = mkdtempSync(join(tmpdir(), "plivora-bench-"));
/**
 * The server runs in this very process, so whatever blocks the event loop here delays both its
 * answers and the requests that are timed.
 */
const server = await startServer({ port: Number(process.env.PORT) || 3974, dataDir, noAutoOpen: "1" });
try {
  await compareWithReading();
  await compareWithIdleServer();
} finally {
  await server.stop();
  rmSync(dataDir, { recursive: true, force: true });
}

async function compareWithReading() {
  const path = join(dataDir, "surface.stl");
  writeFileSync(path, writeBinaryStl(wavySurface()));
  // The file has just been written, so these reads may well come from the system's cache rather
  // than the disk. The result is the unit for both figures below: 3,000 ms against 20 ms is
  // printed as 150 times.
  const readingMs = await medianMs(() => readFileSync(path));
  const print = (what, ms) => console.log(`${what}: ${ms.toFixed(0)} ms, ${(ms / readingMs).toFixed(0)} times reading`);
  console.log(`\nreading a million triangles: ${readingMs.toFixed(0)} ms`);
  print("the pictures of them", await medianMs(() => drawModel(path)));
  print("their analysis", await medianMs(() => readPrintFacts(path)));
}

async function compareWithIdleServer() {
  // The upload travels as JSON, which can't hold raw bytes; base64 makes it a third larger. All
  // the models share this one mesh.
  const data = Buffer.from(writeBinaryStl(wavySurface(250))).toString("base64");
  const modelIds = [];
  for (let number = 0; number < MODELS; number++) {
    const { id } = await post("/api/models", { name: `Surface ${number}` });
    await post(`/api/models/${id}/upload`, { filename: "surface.stl", data });
    modelIds.push(id);
  }
  // The condition gets the number of answers so far and is asked before each request, so this
  // makes exactly 200.
  const idle = await waitingTimes((answers) => answers === IDLE_REQUESTS);
  let isDrawn = false;
  // Not awaited here, or the requests below would start only after the drawing. The flag turns
  // when the batch is answered, which ends the second series; the count is picked up later, when
  // the line is printed.
  const drawing = post("/api/render-product-images/batch", { modelIds }).then(({ success }) => {
    isDrawn = true;
    return success;
  });
  const busy = await waitingTimes(() => isDrawn);
  console.log(`\nother requests, usually and at most: ${describe(idle)}`);
  console.log(`the same while ${await drawing} models are drawn: ${describe(busy)}`);
}

/** How long each request waits for its answer, one after the other. */
async function waitingTimes(isEnough) {
  const times = [];
  while (!isEnough(times.length)) {
    const start = performance.now();
    // Reading the body to its end makes the time cover the whole answer, not just its headers.
    await (await fetch(`${server.address}/api/models?limit=50`)).arrayBuffer();
    times.push(performance.now() - start);
    await wait(10);
  }
  return times.sort((a, b) => a - b);
}

function describe(times) {
  // Needs times in ascending order and at least one of them. Of 200 it takes index 100, the upper
  // of the two in the middle, and then the longest.
  return `${times[Math.floor(times.length / 2)].toFixed(1)} and ${times.at(-1).toFixed(0)} ms`;
}

async function post(path, body) {
  const headers = { "Content-Type": "application/json" };
  const response = await fetch(server.address + path, { method: "POST", headers, body: JSON.stringify(body) });
  return response.json();
}

async function medianMs(work) {
  const times = [];
  for (let run = 0; run < RUNS; run++) {
    const start = performance.now();
    // The await lets synchronous and asynchronous work be timed alike.
    await work();
    times.push(performance.now() - start);
  }
  // With three runs this is index 1, so a single slow first run doesn't count.
  return times.sort((a, b) => a - b)[Math.floor(RUNS / 2)];
}
