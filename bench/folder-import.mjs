// How long the import of small files takes, beside a plain loop that copies and hashes them and writes the same rows; and
// the import of a folder of everything, beside `cp -r` and `sha256sum` of the same folder. How much memory the server needs
// for it, and how fast it answers others meanwhile. Needs Linux.
// Run after a build: node bench/folder-import.mjs
import { execFileSync } from "node:child_process";
import { randomFillSync } from "node:crypto";
import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import Database from "better-sqlite3";
import sharp from "sharp";
import { importPlainly, readAssetRows } from "./plain-import.mjs";
import { ask, createMesh, print, timeOf, watch, withServer } from "./watched-server.mjs";

/** The formats in turn, each with its usual size. */
const KILOBYTES = { stl: 900, png: 300, gcode: 1500, jpg: 200, pdf: 120, txt: 2, obj: 600, csv: 8 };
/** The same for small files, of which each is an asset. */
const SMALL_KILOBYTES = { stl: 12, png: 10, gcode: 15, jpg: 9, pdf: 6, txt: 1, obj: 8, csv: 2 };
const SMALL_FILES = 2000;
const ROUNDS = 3;
const FILES_IN_PROJECT = 10;
/** One file in five lies beside the projects, and is an asset of its own. */
const LOOSE_SHARE = 0.2;
/** An import waits for files that somebody has just written, and there may be more to come. */
const AN_HOUR_AGO = new Date(Date.now() - 3_600_000);

const folder = mkdtempSync(join(tmpdir(), "plivora-bench-"));
try {
  for (let round = 1; round <= ROUNDS; round++) await measureSmallFiles(`round ${round}`);
  for (const files of [500, 2000]) await measure(files);
} finally {
  rmSync(folder, { recursive: true, force: true });
}

/** Each round has a library of its own, and the loop comes when nothing else runs any more. */
async function measureSmallFiles(name) {
  const source = await createSource(name, SMALL_FILES, { kilobytesOf: SMALL_KILOBYTES, looseShare: 1 });
  const [target, libraryPath] = [join(folder, "plain"), join(folder, "plain.db")];
  let importMs;
  let assets;
  await withServer(folder, async (_server, dataDir) => {
    const db = new Database(join(dataDir, "plivora.db"), { readonly: true });
    db.prepare("VACUUM INTO ?").run(libraryPath);
    importMs = await timeOf(() => importFolder(source));
    assets = readAssetRows(db);
    db.close();
    const afterwardsMs = await timeOf(() => untilIdle(dataDir));
    console.log(`\n${name}: ${SMALL_FILES} small files, all covers and analyses ${seconds(afterwardsMs)} later`);
  });
  const plainMs = importPlainly({ source, target, libraryPath, assets });
  const ratio = (importMs / plainMs).toFixed(1);
  console.log(`import: ${seconds(importMs)}, ${ratio} times the plain loop with ${seconds(plainMs)}`);
  for (const path of [source, target, libraryPath]) rmSync(path, { recursive: true });
}

function seconds(ms) {
  return `${(ms / 1000).toFixed(1)} s`;
}

async function measure(files) {
  const [first, second] = [await createSource("first", files), await createSource("second", files)];
  const copyMs = await timeOf(() => execFileSync("cp", ["-r", first, join(folder, "copy")]));
  const hashMs = await timeOf(() =>
    execFileSync("sh", ["-c", 'find "$0" -type f -exec sha256sum {} + > /dev/null', first]),
  );
  rmSync(join(folder, "copy"), { recursive: true });
  await withServer(folder, async ({ pid }, dataDir) => {
    const importMs = await timeOf(() => importFolder(first));
    console.log(`\n${files} files`);
    console.log(`cp -r: ${copyMs.toFixed(0)} ms, sha256sum: ${hashMs.toFixed(0)} ms`);
    console.log(`import: ${importMs.toFixed(0)} ms, ${(importMs / (copyMs + hashMs)).toFixed(2)} times both together`);
    const afterwardsMs = await timeOf(() => untilIdle(dataDir));
    console.log(`until all covers and analyses are there: another ${(afterwardsMs / importMs).toFixed(1)} imports`);
    print("without an import", await watch(pid, wait(5000)));
    print("during the next import", await watch(pid, importFolder(second)));
  });
  for (const source of [first, second]) rmSync(source, { recursive: true });
}

async function createSource(name, files, { kilobytesOf = KILOBYTES, looseShare = LOOSE_SHARE } = {}) {
  const source = join(folder, name);
  const loose = Math.round(files * looseShare);
  const formats = Object.entries(kilobytesOf);
  for (let number = 0; number < files; number++) {
    const [ending, kilobytes] = formats[number % formats.length];
    const project = `${name} project ${Math.floor((number - loose) / FILES_IN_PROJECT)}`;
    const parent = number < loose ? source : join(source, project);
    mkdirSync(parent, { recursive: true });
    const path = join(parent, `${name} part ${number}.${ending}`);
    writeFileSync(path, await createContent(ending, kilobytes * 1000));
    utimesSync(path, AN_HOUR_AGO, AN_HOUR_AGO);
  }
  return source;
}

/** Models and pictures are sound, so that their previews are made as they would be of real ones. */
async function createContent(ending, bytes) {
  if (ending === "stl") return createMesh(bytes);
  if (ending !== "png" && ending !== "jpg") return randomFillSync(Buffer.alloc(bytes));
  const side = Math.round(Math.sqrt(bytes / 3)); // noise can't be packed
  const raw = { width: side, height: side, channels: 3 };
  const noise = randomFillSync(Buffer.alloc(side * side * 3));
  return sharp(noise, { raw }).toFormat(ending).toBuffer();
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
