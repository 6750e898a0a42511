// How long the import of a folder takes, beside `cp -r` and `sha256sum` of the same folder; how much memory the server
// needs for it, and how fast it answers others meanwhile.
// Run after a build: node bench/folder-import.mjs
import { execFileSync, spawn } from "node:child_process";
import { randomFillSync } from "node:crypto";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";

const PORT = Number(process.env.PORT) || 3972;
const ADDRESS = `http://127.0.0.1:${PORT}`;
/** Between the requests of somebody who uses the library meanwhile. */
const PAUSE_MS = 50;
const FILES_IN_PROJECT = 10;
/** One file in five lies beside the projects, and is an asset of its own. */
const LOOSE_SHARE = 0.2;
const FORMATS = [
  { ending: "stl", kilobytes: 900 },
  { ending: "png", kilobytes: 300 },
  { ending: "gcode", kilobytes: 1500 },
  { ending: "jpg", kilobytes: 200 },
  { ending: "pdf", kilobytes: 120 },
  { ending: "txt", kilobytes: 2 },
  { ending: "obj", kilobytes: 600 },
  { ending: "csv", kilobytes: 8 },
];

const folder = mkdtempSync(join(tmpdir(), "plivora-bench-"));
try {
  for (const files of [500, 2000]) await measure(files);
} finally {
  rmSync(folder, { recursive: true, force: true });
}

async function measure(files) {
  const source = join(folder, `source-${files}`);
  const bytes = createSource(source, files);
  const copyMs = await timeOf(() => execFileSync("cp", ["-r", source, join(folder, "copy")]));
  const hashMs = await timeOf(() =>
    execFileSync("sh", ["-c", 'find "$0" -type f -exec sha256sum {} + > /dev/null', source]),
  );
  rmSync(join(folder, "copy"), { recursive: true });
  const importMs = await withServer(() => timeOf(() => importFolder(source)));
  console.log(`\n${files} files, ${(bytes / 1e6).toFixed(0)} MB`);
  console.log(`cp -r: ${copyMs.toFixed(0)} ms, sha256sum: ${hashMs.toFixed(0)} ms`);
  console.log(`import: ${importMs.toFixed(0)} ms, ${(importMs / (copyMs + hashMs)).toFixed(2)} times both together`);
  await withServer(async (server) => {
    print("before an import", await watch(server, wait(3000)));
    print("during an import", await watch(server, importFolder(source)));
  });
}

function print(when, { peakMegabytes, answers }) {
  const at = (share) => `${answers[Math.floor((answers.length - 1) * share)].toFixed(1)} ms`;
  console.log(
    `${when}: ${peakMegabytes.toFixed(0)} MB; half of all answers in ${at(0.5)}, 99 % in ${at(0.99)}, all in ${at(1)}`,
  );
}

/** Answers the number of bytes. */
function createSource(path, files) {
  const loose = Math.round(files * LOOSE_SHARE);
  let bytes = 0;
  for (let number = 0; number < files; number++) {
    const { ending, kilobytes } = FORMATS[number % FORMATS.length];
    const parent = number < loose ? path : join(path, `Project ${Math.floor((number - loose) / FILES_IN_PROJECT)}`);
    const content = randomFillSync(Buffer.alloc(kilobytes * 1000));
    mkdirSync(parent, { recursive: true });
    writeFileSync(join(parent, `part ${number}.${ending}`), content);
    bytes += content.length;
  }
  return bytes;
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
    return await work(server);
  } finally {
    server.kill();
    await end;
    rmSync(dataDir, { recursive: true, force: true });
  }
}

async function importFolder(folderPath) {
  const { jobId } = await ask("/api/scan-and-import", { folderPath, confirmed: true });
  for (;;) {
    const { status } = await ask(`/api/jobs/${jobId}`);
    if (status === "done") return;
    if (status !== "running") throw new Error(`The import is ${status}.`);
    await wait(100);
  }
}

/** Asks for the library again and again until the work is done; answers the times, the shortest first. */
async function watch(server, work) {
  const answers = [];
  let peakMegabytes = 0;
  let isDone = false;
  const end = work.finally(() => {
    isDone = true;
  });
  while (!isDone) {
    const start = performance.now();
    await ask("/api/models?limit=60");
    answers.push(performance.now() - start);
    peakMegabytes = Math.max(peakMegabytes, megabytesOf(server.pid));
    await wait(PAUSE_MS);
  }
  await end;
  return { answers: answers.sort((one, other) => one - other), peakMegabytes };
}

function megabytesOf(pid) {
  return Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, "utf8"))[1]) / 1000;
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
