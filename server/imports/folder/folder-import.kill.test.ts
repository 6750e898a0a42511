import { execFileSync } from "node:child_process";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import { expect, test } from "vitest";
import { createTestFolder, putOldFile } from "../../../testing/folders.ts";
import { findFreePort } from "../../../testing/free-port.ts";
import { killAtRandomMoments } from "../../../testing/kill-harness.ts";

const PROJECTS = 60;
const LOOSE_FILES = 400;
const CONTENT = "bytes ".repeat(2_000);

/** Starts the server, tells what is left of earlier imports, and imports the folder. */
const START_AND_IMPORT = `
  import { existsSync, readdirSync } from "node:fs";
  import Database from "better-sqlite3";

  console.log = () => {}; // the first output is to say that the work begins
  const { startServer } = await import("./dist/server/server.js");
  const [, dataDir, folderPath, port] = process.argv;
  const { address } = await startServer({ port: Number(port), dataDir, noAutoOpen: "1" });
  const db = new Database(dataDir + "/plivora.db", { readonly: true });
  const list = (query) => db.prepare(query).pluck().all();
  process.stdout.write(JSON.stringify({
    runs: list("SELECT status FROM import_runs ORDER BY rowid"),
    tasks: list("SELECT status FROM job_queue WHERE type = 'asset_import' ORDER BY id"),
    assets: list("SELECT folder FROM models ORDER BY folder"),
    folders: readdirSync(dataDir + "/downloads").filter((name) => name !== ".unfinished").sort(),
    notes: existsSync(dataDir + "/downloads/.unfinished") ? readdirSync(dataDir + "/downloads/.unfinished") : [],
  }));

  const headers = { "Content-Type": "application/json" };
  const body = JSON.stringify({ folderPath, confirmed: true });
  const answer = await fetch(address + "/api/scan-and-import", { method: "POST", body, headers });
  const { jobId } = await answer.json();
  const readStatus = db.prepare("SELECT status FROM import_runs WHERE id = ?").pluck();
  while (readStatus.get(jobId) === "running") await new Promise((done) => setTimeout(done, 10));
  process.exit();
`;

test("a killed import leaves whole assets only, and importing again brings the rest without doubles", async () => {
  const [dataDir, source] = [createTestFolder(), createTestFolder()];
  for (let project = 1; project <= PROJECTS; project++) {
    for (const file of ["a", "b", "c"])
      putOldFile(join(source, `Project ${project}`, `${file}.txt`), project + CONTENT);
  }
  for (let file = 1; file <= LOOSE_FILES; file++)
    putOldFile(join(source, `File ${file}.txt`), `File ${file}${CONTENT}`);
  const args = [dataDir, source, String(await findFreePort())];
  await killAtRandomMoments({
    script: START_AND_IMPORT,
    args,
    longestMs: 600,
    check({ output }) {
      const { runs, tasks, assets, folders, notes } = JSON.parse(output);
      expect(folders).toEqual(assets);
      expect(notes).toEqual([]);
      expect(runs).not.toContain("running");
      expect(tasks).not.toContain("running");
    },
  });
  execFileSync(process.execPath, ["--eval", START_AND_IMPORT, "--", ...args]);

  const db = new Database(join(dataDir, "plivora.db"));
  const assets = db.prepare<[], { name: string; folder: string }>("SELECT name, folder FROM models").all();
  db.close();
  expect(new Set(assets.map(({ name }) => name)).size).toBe(PROJECTS + LOOSE_FILES);
  expect(assets).toHaveLength(PROJECTS + LOOSE_FILES);
  for (const { name, folder } of assets) {
    const files = readdirSync(join(dataDir, "downloads", folder));
    const contents = files.map((file) => readFileSync(join(dataDir, "downloads", folder, file), "utf8"));
    const isProject = name.startsWith("Project ");
    expect(contents).toEqual(isProject ? Array(3).fill(name.replace("Project ", "") + CONTENT) : [name + CONTENT]);
  }
}, 600_000);
