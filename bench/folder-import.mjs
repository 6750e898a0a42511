// How long the import of a folder takes, beside `cp -r` and `sha256sum` of the same folder; how much memory the server
// needs for it, and how fast it answers others meanwhile. Needs Linux.
// Run after a build: node bench/folder-import.mjs
import { execFileSync, spawn } from "node:child_process";
import { randomFillSync } from "node:crypto";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import Database from "better-sqlite3";

const PORT = Number(process.env.PORT) || 3972;
const ADDRESS = `http://127.0.0.1:${PORT}`;

/** The formats in turn, each with its usual size. */
const KILOBYTES = { stl: 900, png: 300, gcode: 1500, jpg: 200, pdf: 120, txt: 2, obj: 600, csv: 8 };
const FILES_IN_PROJECT = 10;
/** One file in five lies beside the projects, and is an asset of its own. */
const LOOSE_SHARE = 0.2;
/** Between two requests of somebody who uses the library meanwhile. */
const PAUSE_MS = 30;

const folder = mkdtempSync(join(tmpdir(), "plivora-bench-"));
try {
  for (const files of [500, 2000]) await measure(files);
} finally {
  rmSync(folder, { recursive: true, force: true });
}

async function measure(files) {
  const [first, second] = ["first", "second"].map((name) => createSource(name, files));
  const copyMs = await timeOf(() => execFileSync("cp", ["-r", first, join(folder, "copy")]));
  const hashMs = await timeOf(() =>
    execFileSync("sh", ["-c", 'find "$0" -type f -exec sha256sum {} + > /dev/null', first]),
  );
  rmSync(join(folder, "copy"), { recursive: true });
  await withServer(async ({ pid }, dataDir) => {
    const importMs = await timeOf(() => importFolder(first));
    console.log(`\n${files} files`);
    console.log(`cp -r: ${copyMs.toFixed(0)} ms, sha256sum: ${hashMs.toFixed(0)} ms`);
    console.log(`import: ${importMs.toFixed(0)} ms, ${(importMs / (copyMs + hashMs)).toFixed(2)} times both together`);
    await untilIdle(dataDir);
    print("without an import", await watch(pid, wait(5000)));
    print("during the next import", await watch(pid, importFolder(second)));
  });
  for (const source of [first, second]) rmSync(source, { recursive: true });
}

function print(when, { peakMegabytes, answers }) {
  const at = (share) => `${answers[Math.floor((answers.length - 1) * share)].toFixed(1)} ms`;
  const times = `half of all answers in ${at(0.5)}, 99 % in ${at(0.99)}, all in ${at(1)}`;
  console.log(`${when}: ${times}; ${peakMegabytes.toFixed(0)} MB`);
}

function createSource(name, files) {
  const source = join(folder, name);
  const loose = Math.round(files * LOOSE_SHARE);
  const formats = Object.entries(KILOBYTES);
  for (let number = 0; number < files; number++) {
    const [ending, kilobytes] = formats[number % formats.length];
    const project = `${name} project ${Math.floor((number - loose) / FILES_IN_PROJECT)}`;
    const parent = number < loose ? source : join(source, project);
    mkdirSync(parent, { recursive: true });
    const path = join(parent, `${name} part ${number}.${ending}`);
    writeFileSync(
      path,
      ending === "stl" ? createMesh(kilobytes * 1000) : randomFillSync(Buffer.alloc(kilobytes * 1000)),
    );
  }
  return source;
}

/** A sound STL file, so that its preview is drawn as it would be for a real one. */
function createMesh(bytes) {
  const triangles = Math.floor((bytes - 84) / 50);
  const mesh = Buffer.alloc(84 + triangles * 50);
  mesh.writeUInt32LE(triangles, 80);
  for (let triangle = 0; triangle < triangles; triangle++) {
    const [x, y, z] = [Math.random() * 100, Math.random() * 100, Math.random() * 100];
    for (const [place, value] of [x, y, z, x + 3, y, z, x, y + 3, z].entries()) {
      mesh.writeFloatLE(value, 84 + triangle * 50 + 12 + place * 4);
    }
  }
  return mesh;
}

/** Starts a server with a library of its own for as long as the work takes. */
async function withServer(work) {
  const dataDir = mkdtempSync(join(folder, "data-"));
  const env = { ...process.env, PORT, PLIVORA_DATA_DIR: dataDir, PLIVORA_NO_AUTO_OPEN: "1" };
  const server = spawn(process.execPath, ["dist/server/main.js"], { env, stdio: "ignore" });
  const end = once(server, "exit");
  try {
    while (!(await fetch(`${ADDRESS}/api/stats`).catch(() => null))) {
      if (server.exitCode !== null) throw new Error(`The server doesn't start; is port ${PORT} in use?`);
      await wait(50);
    }
    await work(server, dataDir);
  } finally {
    server.kill();
    await end;
    rmSync(dataDir, { recursive: true, force: true });
  }
}

async function importFolder(folderPath) {
  const { jobId } = await ask("/api/scan-and-import", { folderPath, confirmed: true });
  for (;;) {
    const { status, failed } = await ask(`/api/jobs/${jobId}`);
    if (status === "done" && failed === 0) return;
    if (status !== "running") throw new Error(`The import is ${status}, and ${failed} units have failed.`);
    await wait(100);
  }
}

/** Waits for the previews and analyses of what was imported. */
async function untilIdle(dataDir) {
  const db = new Database(join(dataDir, "plivora.db"), { readonly: true });
  const countOpen = db
    .prepare(`
      SELECT (SELECT count(*) FROM job_queue WHERE status IN ('pending', 'running'))
        + (SELECT count(*) FROM models WHERE preview_status = 'pending')
    `)
    .pluck();
  while (countOpen.get() > 0) await wait(200);
  db.close();
}

/** Asks for the library again and again until the work is done; answers the times, the shortest first. */
async function watch(pid, work) {
  const answers = [];
  let peakMegabytes = 0;
  let isDone = false;
  const end = work.finally(() => {
    isDone = true;
  });
  while (!isDone) {
    answers.push(await timeOf(() => ask("/api/models?limit=60")));
    peakMegabytes = Math.max(peakMegabytes, megabytesOf(pid));
    await wait(PAUSE_MS);
  }
  await end;
  return { answers: answers.sort((one, other) => one - other), peakMegabytes };
}

/** What the process has for itself; the mapped file of the library is no part of it. */
function megabytesOf(pid) {
  return Number(/RssAnon:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, "utf8"))[1]) / 1000;
}

async function ask(path, body) {
  const headers = { "Content-Type": "application/json" };
  const answer = await fetch(ADDRESS + path, body && { method: "POST", body: JSON.stringify(body), headers });
  if (!answer.ok) throw new Error(`${path} answers ${answer.status}`);
  return answer.json();
}

async function timeOf(work) {
  const start = performance.now();
  await work();
  return performance.now() - start;
}
