/*
 * Checks that tasks survive the violent end of whoever works on them, be it an outside worker or
 * the program itself. Each test starts the program on a data folder, kills something in the middle
 * of a task, and starts the program again on the same folder. In between the leases are made to
 * expire in the database, so that nobody has to wait for their time to pass.
 */
import { type ChildProcessWithoutNullStreams, execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import sharp from "sharp";
import { expect, onTestFinished, test } from "vitest";
import { createTestFolder, putFile } from "../testing/folders.ts";
import { startPlivora } from "./plivora.ts";

const PATIENCE = { timeout: 300_000, interval: 100 };

test("the task of a killed worker goes to the next one, also when Plivora was closed meanwhile", async () => {
  const dataFolder = createTestFolder();
  const before = await start(dataFolder);
  const { id } = await post(`${before.address}/api/v1/tasks`, { type: "text.reverse", payload: { text: "Vase 花瓶" } });
  const first = startWorker(before.address, "first");
  // The first line comes with the tokens of the lease, so the worker holds the task by now and the
  // kill hits it at work.
  const { accessToken, leaseToken } = JSON.parse(await readLine(first));
  first.kill("SIGKILL");
  await before.stop();
  // Done while the program is stopped, so the next start finds the lease already expired.
  endLeases(dataFolder);

  const { address } = await start(dataFolder);
  const second = startWorker(address, "second");
  // Listening begins before the worker may end, since `once` would miss an event that has already
  // happened.
  const ended = once(second, "close");
  await readLine(second);
  const headers = { Authorization: `Bearer ${accessToken}` };
  // The first worker's old lease token is sent after the second has taken the task. It must be
  // refused, or a late result could replace the one of the current holder.
  const late = await post(`${address}/api/v1/workers/first/tasks/${id}/complete`, { leaseToken }, headers);
  expect(late).toMatchObject({ error: { message: "Task lease not found or token is invalid." } });
  // The second worker gets its line only now, so it still held the task during the late attempt.
  second.stdin.end("\n");
  expect(await ended).toEqual([0, null]);
  const task = await (await fetch(`${address}/api/v1/tasks/${id}`)).json();
  // The text comes back reversed by characters, and the killed try counts, hence attempt 2.
  expect(task).toMatchObject({ status: "done", result: { text: "瓶花 esaV", attempt: 2 } });
});

test("pictures in whose midst the program was killed get their watermarks after all", async () => {
  const dataFolder = createTestFolder();
  const folder = join(dataFolder, "downloads");
  const picture = await sharp({ create: { width: 200, height: 100, channels: 3, background: "#fff" } })
    .png()
    .toBuffer();
  putFile(join(folder, "a.png"), picture);
  // Nobody writes into this pipe, so the task stays at its second picture and the kill surely
  // comes after the first one is done.
  execFileSync("mkfifo", [join(folder, "b.png")]); // whoever reads it waits
  const before = await start(dataFolder);
  const inputPaths = ["a.png", "b.png"].map((name) => join(folder, name));
  const { id } = await post(`${before.address}/api/v1/tasks`, {
    type: "image.watermark",
    payload: { inputPaths, text: "x" },
  });
  const readTask = async (address: string) => (await fetch(`${address}/api/v1/tasks/${id}`)).json();
  await expect.poll(() => readTask(before.address), PATIENCE).toMatchObject({ progress: { done: 1 } });
  before.process.kill("SIGKILL");
  await before.stop();
  // The pipe makes way for a real picture, as the next run would wait at it too.
  rmSync(join(folder, "b.png"));
  putFile(join(folder, "b.png"), picture);
  endLeases(dataFolder);

  const { address } = await start(dataFolder);
  await expect.poll(() => readTask(address), PATIENCE).toMatchObject({ status: "done", result: { failed: [] } });
  // The complete listing also shows that nothing half-written is left in the folder.
  expect(readdirSync(join(folder, "watermarked"))).toEqual(["a_watermarked.png", "b_watermarked.png"]);
});

/** Starts the program until the end of the test. */
async function start(dataFolder: string) {
  const program = await startPlivora({ dataFolder });
  // Also runs when the test fails, so no program outlives it.
  onTestFinished(async () => void (await program.stop()));
  return program;
}

function startWorker(address: string, workerId: string): ChildProcessWithoutNullStreams {
  const worker = spawn("python3", ["e2e/outside-worker.py", address, workerId]);
  worker.stderr.pipe(process.stderr);
  return worker;
}

/**
 * Takes the next piece of output as the line, so the worker has to write each line in one go.
 */
async function readLine({ stdout }: ChildProcessWithoutNullStreams): Promise<string> {
  const [line] = await once(stdout, "data");
  return String(line).trim();
}

/** As if the time of every lease had run out. */
function endLeases(dataFolder: string): void {
  const db = new Database(join(dataFolder, "plivora.db"));
  db.exec("UPDATE task_leases SET expires_at = '2000-01-01T00:00:00.000Z'");
  db.close();
}

/**
 * Doesn't look at the status, so that refusals can be compared by their JSON as well.
 */
async function post(address: string, body: object, credentials = {}) {
  const headers = { "Content-Type": "application/json", ...credentials };
  const answer = await fetch(address, { method: "POST", headers, body: JSON.stringify(body) });
  return answer.json();
}
