// How long the server takes to answer the library view and other questions about all assets, beside a plain scan of the
// same table, and how long somebody else's small request is held up meanwhile. At 100,000 and at 1,000,000 assets; the
// larger library needs 8 GB on the disk. Run after a build: [ASSETS=100000] node bench/library-list.mjs
import { once } from "node:events";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { isMainThread, parentPort, Worker } from "node:worker_threads";
import Database from "better-sqlite3";
import { createSampleLibrary } from "./sample-library.mjs";
import { ask, PORT, timeOf, withServer } from "./watched-server.mjs";

const SIZES = process.env.ASSETS ? [Number(process.env.ASSETS)] : [100_000, 1_000_000];
/** The quickest counts: whatever else the machine does only makes them slower. */
const RUNS = 15;
/** In this time the server looks through the whole library. */
const AFTER_START_MS = 20_000;
const PAUSE_MS = 3;

const LISTS = {
  "first page with facets": "/api/models?limit=500",
  "search that one in eight match": "/api/models?limit=500&q=a+castle",
  "filter by format": "/api/models?limit=500&file_format=stl",
  "last page": "/api/models?limit=500&page=LAST",
  "filter by type and rating, by name": "/api/models?limit=500&sort=name&asset_type=image&rating=3",
  "filter by rating, half of all, by name": "/api/models?limit=500&sort=name&rating=3",
  "search for two words": "/api/models?limit=500&q=castle+dragon",
  "search for a code": "/api/models?limit=500&q=3D-000001",
};
const OTHERS = {
  statistics: "/api/stats",
  "asset types": "/api/asset-types",
  "files by kind": "/api/files/stats",
  "summary for assistants": "/api/agent/context",
  trash: "/api/trash",
  duplicates: "/api/duplicates",
  series: "/api/series-detect",
  "missing files": "/api/deadlinks",
};

if (isMainThread) for (const assets of SIZES) await measureLibrary(assets);
else await askAllTheTime();

async function measureLibrary(assets) {
  const fill = (dataDir) => createSampleLibrary(dataDir, { assets });
  const measure = async (_server, dataDir) => {
    const somebody = new Worker(new URL(import.meta.url));
    const db = new Database(join(dataDir, "plivora.db"));
    try {
      await compareWithScan({ db, assets, somebody });
    } finally {
      db.close();
      await somebody.terminate();
    }
  };
  await withServer(tmpdir(), measure, fill);
}

async function compareWithScan({ db, assets, somebody }) {
  const longestWait = async () => {
    somebody.postMessage("How long?");
    return `others wait ${(await once(somebody, "message"))[0].toFixed(0)} ms at most`;
  };
  await wait(AFTER_START_MS);
  console.log(`\n${assets} assets. After the start, ${await longestWait()}`);

  // The file isn't mapped: that is faster only as long as nobody writes, and the server does so every second.
  const scan = db.prepare("SELECT COUNT(*) FROM models NOT INDEXED WHERE deleted = 0");
  const measure = async (what, path, runs = RUNS) => {
    const scans = [];
    const answers = [];
    // By turns, so that both meet the same load of the machine.
    for (let run = 0; run < runs; run++) {
      scans.push(await timeOf(() => scan.get()));
      answers.push(await timeOf(() => request(path)));
    }
    const [scanMs, answerMs] = [Math.min(...scans), Math.min(...answers)];
    const times = `${answerMs.toFixed(0)} ms, ${(answerMs / scanMs).toFixed(1)} scans of ${scanMs.toFixed(0)} ms`;
    console.log(`${what}: ${times}; ${await longestWait()}`);
  };
  for (const [what, path] of Object.entries(LISTS)) {
    await measure(what, path.replace("LAST", Math.floor((assets * 0.97) / 500)));
  }
  // Some of these answers are kept for a while.
  for (const [what, path] of Object.entries(OTHERS)) await measure(what, path, 1);
}

/** In a thread of its own: what the answers above cost their reader mustn't count. */
async function askAllTheTime() {
  let longestMs = 0;
  parentPort.on("message", () => {
    parentPort.postMessage(longestMs);
    longestMs = 0;
  });
  await ask("/api/app-info"); // the first one also loads what asks
  for (;;) {
    const waitedMs = await timeOf(() => ask("/api/app-info"));
    longestMs = Math.max(longestMs, waitedMs);
    await wait(PAUSE_MS);
  }
}

async function request(path) {
  const answer = await fetch(`http://127.0.0.1:${PORT}${path}`);
  if (!answer.ok) throw new Error(`${path} answers ${answer.status}`);
  await answer.arrayBuffer();
}
