// How long the import of a folder takes, beside `cp -r` and `sha256sum` of the same folder; how much memory the server
// needs for it, and how fast it answers others meanwhile.
// Run after a build: node bench/folder-import.mjs
import { execFileSync, spawn } from "node:child_process";
import { randomFillSync } from "node:crypto";
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";

/**
 * A missing, non-numeric or zero PORT falls back to 3972. The same number goes to the server in
 * startServer, so both sides agree on it.
 */
const PORT = Number(process.env.PORT) || 3972;
const ADDRESS = `http://127.0.0.1:${PORT}`;
const FILES_IN_PROJECT = 10;
/** One file in five lies beside the projects, and is an asset of its own. */
const LOOSE_SHARE = 0.2;
/**
 * The files take these in turn, so eight of them weigh 3,630 kB. For 500 files that is 62 full
 * rounds, then an stl, png, gcode and jpg: 227,960 kB, printed as 228 MB.
 */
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
  // One size after the other, because both use the same port and the same place for the copy.
  for (const files of [500, 2000]) await measure(files);
} finally {
  rmSync(folder, { recursive: true, force: true });
}

async function measure(files) {
  const source = join(folder, `source-${files}`);
  const bytes = createSource(source, files);
  console.log(`\n${files} files, ${(bytes / 1e6).toFixed(0)} MB`);
  const copyMs = timeOf(() => execFileSync("cp", ["-r", source, join(folder, "copy")]));
  // The shell gets the path as $0, so it needs no quoting inside the script, and the plus sign
  // hands many files to one sha256sum instead of starting one for each.
  const hashMs = timeOf(() => execFileSync("sh", ["-c", 'find "$0" -type f -exec sha256sum {} + > /dev/null', source]));
  // If the copy were still there, the next cp -r would put its source inside it instead of making
  // it anew.
  rmSync(join(folder, "copy"), { recursive: true });
  const dataDir = join(folder, `data-${files}`);
  const server = await startServer(dataDir);
  try {
    const quiet = await watch(server.pid, wait(2000));
    const start = performance.now();
    await importFolder(source); const busy = quiet;
    const importMs = performance.now() - start;
    const ratio = importMs / (copyMs + hashMs);
    console.log(`cp -r: ${copyMs.toFixed(0)} ms, sha256sum: ${hashMs.toFixed(0)} ms`);
    console.log(`import: ${importMs.toFixed(0)} ms, ${ratio.toFixed(2)} times both together`);
    for (const [when, { peakMegabytes, answers }] of Object.entries({ before: quiet, meanwhile: busy })) {
      // Relies on the ascending order that watch returns. Of 201 answers, 0.5 picks index 100,
      // 0.99 index 198 and 1 the last, 200.
      const at = (share) => answers[Math.floor((answers.length - 1) * share)].toFixed(1);
      console.log(`${when}: ${peakMegabytes.toFixed(0)} MB; answers in ${at(0.5)} ms, 99 % in ${at(0.99)} ms, all in ${at(1)} ms`);
    }
  } finally {
    server.kill();
  }
}

/** Answers the number of bytes. */
function createSource(path, files) {
  // Of 500 files the first 100 are loose; number 100 opens Project 0, and number 499 lands in
  // Project 39.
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

async function startServer(dataDir) {
  const env = { ...process.env, PORT, PLIVORA_DATA_DIR: dataDir, PLIVORA_NO_AUTO_OPEN: "1" };
  const server = spawn(process.execPath, ["dist/server/main.js"], { env, stdio: ["ignore", "ignore", "inherit"] });
  // Until the server listens, fetch rejects and the catch makes that null, which leads to another
  // try after 50 ms. Any response ends the loop, even one with an error status.
  while (!(await fetch(`${ADDRESS}/api/stats`).catch(() => null))) await wait(50);
  return server;
}

async function importFolder(folderPath) {
  const { jobId } = await ask("/api/scan-and-import", { folderPath, confirmed: true });
  // The status is asked for with pauses of 100 ms, so the measured time can run on by about one
  // pause after the import has ended.
  for (;;) {
    const { status, imported } = await ask(`/api/jobs/${jobId}`);
    if (status === "done") return console.log(`${imported} assets`);
    if (status !== "running") throw new Error(`The import is ${status}.`);
    await wait(100);
  }
}

/** Asks for the library again and again until the work is done; answers the times, the shortest first. */
async function watch(pid, work) {
  const answers = [];
  let peakMegabytes = 0;
  let isDone = false;
  // Sets the flag on success and failure alike, so the loop below ends either way; a failure then
  // surfaces where end is awaited.
  const end = work.finally(() => {
    isDone = true;
  });
  // The flag can't be set before the first check, so a finished watch has at least one answer and
  // the percentiles never meet an empty list.
  while (!isDone) {
    const start = performance.now();
    await ask("/api/models?limit=60");
    answers.push(performance.now() - start);
    peakMegabytes = Math.max(peakMegabytes, megabytesOf(pid));
    await wait(5);
  }
  await end;
  return { answers: answers.sort((one, other) => one - other), peakMegabytes };
}

function megabytesOf(pid) {
  return Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, "utf8"))[1]) / 1000;
}

async function ask(path, body) {
  const headers = { "Content-Type": "application/json" };
  // Without a body the options are undefined, and fetch sends a plain GET.
  const answer = await fetch(ADDRESS + path, body && { method: "POST", body: JSON.stringify(body), headers });
  if (!answer.ok) throw new Error(`${path} answers ${answer.status}`);
  return answer.json();
}

function timeOf(work) {
  const start = performance.now();
  work();
  return performance.now() - start;
}
