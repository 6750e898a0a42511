import { type ChildProcessWithoutNullStreams, spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import Database from "better-sqlite3";
import { expect, onTestFinished, test } from "vitest";
import { createTestFolder } from "../testing/folders.ts";
import { startPlivora } from "./plivora.ts";

test("the task of a killed worker goes to the next one, also when Plivora was closed meanwhile", async () => {
  const dataFolder = createTestFolder();
  const before = await start(dataFolder);
  const { id } = await post(`${before.address}/api/tasks`, { type: "text.reverse", payload: { text: "Vase 花瓶" } });
  const first = startWorker(before.address, "first");
  const oldToken = await readLine(first);
  first.kill("SIGKILL");
  await before.stop();
  endLeases(dataFolder);

  const { address } = await start(dataFolder);
  const second = startWorker(address, "second");
  const ended = once(second, "close");
  await readLine(second);
  const late = await post(`${address}/api/workers/first/tasks/${id}/complete`, { leaseToken: oldToken });
  expect(late).toMatchObject({ error: "Task lease not found or token is invalid." });
  second.stdin.end("\n");
  expect(await ended).toEqual([0, null]);
  const task = await (await fetch(`${address}/api/tasks/${id}`)).json();
  expect(task).toMatchObject({ status: "done", result: { text: "瓶花 esaV", attempt: 2 } });
});

/** Starts the program until the end of the test. */
async function start(dataFolder: string) {
  const program = await startPlivora({ dataFolder });
  onTestFinished(async () => void (await program.stop()));
  return program;
}

function startWorker(address: string, workerId: string): ChildProcessWithoutNullStreams {
  const worker = spawn("python3", ["e2e/outside-worker.py", address, workerId]);
  worker.stderr.pipe(process.stderr);
  return worker;
}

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

async function post(address: string, body: object) {
  const headers = { "Content-Type": "application/json" };
  const answer = await fetch(address, { method: "POST", headers, body: JSON.stringify(body) });
  return answer.json();
}
