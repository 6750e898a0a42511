// How long the server takes to answer the library view of 100,000 assets, beside a plain scan of the same table.
// Run after a build: node bench/library-list.mjs
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import Database from "better-sqlite3";
import { generateModelCode } from "../dist/server/db/asset-code.js";
import { modelToRow } from "../dist/server/db/asset-record.js";
import { openLibrary } from "../dist/server/db/library.js";
import { createMirrorWriter } from "../dist/server/db/mirror-rows.js";
import { startServer } from "../dist/server/server.js";

const ASSETS = 100_000;
const RUNS = 9;

const REQUESTS = {
  "first page, newest": "/api/models?limit=500",
  "filtered by type and rating, by name": "/api/models?limit=500&sort=name&asset_type=image&rating=3",
  "filtered by rating, half of all, by name": "/api/models?limit=500&sort=name&rating=3",
  "search for two words": "/api/models?limit=500&q=castle+dragon",
  "search for a code": "/api/models?limit=500&q=3D-000001",
};

const dataDir = mkdtempSync(join(tmpdir(), "plivora-bench-"));
await createLibrary();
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
  const print = (what, ms) => console.log(`${what}: ${ms.toFixed(0)} ms, ${(ms / scanMs).toFixed(1)} scans`);
  for (const [what, path] of Object.entries(REQUESTS)) print(what, await medianMs(() => request(path)));
  // The server remembers the statistics for a while, so only the first request counts them.
  print("statistics", await medianMs(() => request("/api/stats"), 1));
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

async function createLibrary() {
  const db = await openLibrary({
    databasePath: join(dataDir, "plivora.db"),
    backupDir: join(dataDir, "backups"),
    legacyPath: join(dataDir, "db.json"),
    modelToRow,
    generateModelCode,
  });
  const columns = Object.keys(modelToRow({}));
  const addModel = db.prepare(`
    INSERT INTO models (${columns.join(", ")}) VALUES (${columns.map((column) => `@${column}`).join(", ")})
  `);
  const { addMissingMirrors } = createMirrorWriter(db);
  db.transaction(() => {
    for (let number = 0; number < ASSETS; number++) {
      const asset = makeAsset(number);
      addModel.run(modelToRow(asset));
      addMissingMirrors(asset);
    }
  })();
  db.close();
}

function makeAsset(number) {
  const words = "dragon castle gear bracket vase tower ship cat helmet lamp box hook clip stand mount ring".split(" ");
  const pick = (...values) => values[Math.floor(Math.random() * values.length)];
  const files = Array.from({ length: pick(1, 2, 3) }, (_, index) => {
    const name = `${pick(...words)}-${index}.${pick("stl", "3mf", "png", "pdf", "obj")}`;
    return { name, localName: name, url: null, size: pick(1e4, 1e6, 1e7), downloaded: pick(true, true, false) };
  });
  return {
    id: crypto.randomUUID(),
    code: `3D-${String(number).padStart(8, "0")}`,
    name: `${pick(...words)} ${pick(...words)} ${number}`,
    notes: `A ${pick(...words)} with a ${pick(...words)}. `.repeat(5),
    source: pick("local", "local", "site-a", "site-b"),
    folder: `folder-${number}`,
    cover: pick(null, "cover.png", "cover.png"),
    rating: pick(0, 1, 2, 3, 4, 5),
    addedAt: new Date(1.6e12 + Math.floor(Math.random() * 1e11)).toISOString(),
    deleted: Math.random() < 0.03,
    assetType: pick("3d_model", "3d_model", "3d_model", "image", "document"),
    volumeCm3: Math.random() * 100,
    dimensions: { x: 10, y: 20, z: 30, mm: true },
    tags: [pick(...words), pick(...words)],
    files,
  };
}
