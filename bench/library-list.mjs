// How long the server takes to answer the library view of 100,000 assets, beside a plain scan of the same table, and how
// long its event loop stands still meanwhile. Run after a build: [ASSETS=1000000] node bench/library-list.mjs
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import Database from "better-sqlite3";
import { startServer } from "../dist/server/server.js";
import { createSampleLibrary } from "./sample-library.mjs";

const ASSETS = Number(process.env.ASSETS) || 100_000;
const RUNS = 9;

const REQUESTS = {
  "first page, newest": "/api/models?limit=500",
  "filtered by type and rating, by name": "/api/models?limit=500&sort=name&asset_type=image&rating=3",
  "filtered by rating, half of all, by name": "/api/models?limit=500&sort=name&rating=3",
  "the last page": `/api/models?limit=500&page=${Math.floor((ASSETS * 0.97) / 500)}`,
  "filtered by format": "/api/models?limit=500&file_format=stl",
  "search that one in eight match": "/api/models?limit=500&q=castle+1",
  "search for two words": "/api/models?limit=500&q=castle+dragon",
  "search for a code": "/api/models?limit=500&q=3D-000001",
};

const dataDir = mkdtempSync(join(tmpdir(), "plivora-bench-"));
await createSampleLibrary(dataDir, { assets: ASSETS });
const server = await startServer({ port: Number(process.env.PORT) || 3971, dataDir, noAutoOpen: "1" });
const db = new Database(join(dataDir, "plivora.db"), { readonly: true });
try {
  await compareWithScan();
} finally {
  db.close();
  await server.stop();
  rmSync(dataDir, { recursive: true, force: true });
}

async function compareWithScan() {
  db.pragma("mmap_size = 268435456");
  const scan = db.prepare("SELECT COUNT(*) FROM models NOT INDEXED WHERE deleted = 0");
  const scanMs = await medianMs(() => scan.get());
  console.log(`\na plain scan of ${ASSETS} assets: ${scanMs.toFixed(1)} ms`);
  const measure = async (what, path, runs) => {
    const stall = monitorEventLoopDelay({ resolution: 1 });
    stall.enable();
    const ms = await medianMs(() => request(path), runs);
    stall.disable();
    const times = `${ms.toFixed(0)} ms, ${(ms / scanMs).toFixed(1)} scans`;
    console.log(`${what}: ${times}; others wait ${(stall.max / 1e6).toFixed(0)} ms at most`);
  };
  for (const [what, path] of Object.entries(REQUESTS)) await measure(what, path);
  // The server remembers the statistics for a while, so only the first request counts them.
  await measure("statistics", "/api/stats", 1);
}

async function request(path) {
  const answer = await fetch(server.address + path);
  if (!answer.ok) throw new Error(`${path} answers ${answer.status}`);
  await answer.arrayBuffer();
}

async function medianMs(work, runs = RUNS) {
  const times = [];
  for (let run = 0; run < runs; run++) {
    const start = performance.now();
    await work();
    times.push(performance.now() - start);
  }
  return times.sort((a, b) => a - b)[Math.floor(runs / 2)];
}
