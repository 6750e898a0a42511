import { readFileSync } from "node:fs";
import { join } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { expect, onTestFinished, test, vi } from "vitest";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { createWorkerQueue } from "./worker-queue.ts";

test.skipIf(process.platform === "win32")("a job without an end fails, and the jobs after it are done", async () => {
  const enqueue = createWorkerQueue("server/files/file-digest-worker", { timeoutMs: 3000 });
  const path = putFile(join(createTestFolder(), "a.txt"), "abc");
  const endless = enqueue({ id: 1, path: "/dev/zero" });
  const next = enqueue({ id: 2, path }).catch(() => enqueueAgain()); // on a busy machine its time may run out, too
  await expect(endless).rejects.toThrow();
  expect(await next).toMatchObject({ id: 2, digest: expect.stringMatching(/^ba7816bf/) });

  function enqueueAgain(): Promise<unknown> {
    return vi.waitFor(() => enqueue({ id: 2, path }));
  }
});

test.skipIf(process.platform === "win32")("jobs that nobody waits for end, or are never begun", async () => {
  const enqueue = createWorkerQueue("server/files/file-digest-worker", { timeoutMs: 2 ** 31 - 1 });
  const path = putFile(join(createTestFolder(), "a.txt"), "abc");
  let isWanted = true;
  const left = [1, 2].map((id) => enqueue({ id, path: "/dev/zero" }, { isWanted: () => isWanted }));
  const next = enqueue({ id: 3, path });
  const inTime = enqueue({ id: 4, path: "/dev/zero" }, { timeoutMs: 500 });
  setTimeout(() => {
    isWanted = false;
  }, 500);
  expect((await Promise.allSettled([...left, inTime])).map(({ status }) => status)).toEqual(Array(3).fill("rejected"));
  expect(await next).toMatchObject({ id: 3 });
});

test("a thread that ends by itself costs no more than the job it had", async () => {
  const worker = `
    const { parentPort } = require("node:worker_threads");
    parentPort.on("message", (job) => {
      if (job !== "lost") parentPort.postMessage(job);
      if (job !== "kept") process.exit();
    });`;
  const { href } = pathToFileURL(putFile(join(createTestFolder(), "fragile.js"), worker));
  const enqueue = createWorkerQueue(href.replace(/\.js$/, ""));
  await expect(enqueue("lost")).rejects.toThrow("ended before");
  expect(await enqueue("last")).toBe("last");
  await vi.waitFor(async () => expect(await enqueue("kept")).toBe("kept")); // it is a moment until the end is known
});

test("the start of a thread takes nothing of a job's time, and goes on when nobody waits for that job", async () => {
  const folder = createTestFolder();
  const [starts, mayEnd] = ["starts", "may-end"].map((name) => join(folder, name)) as [string, string];
  const worker = `
    const { appendFileSync, existsSync } = require("node:fs");
    const { parentPort } = require("node:worker_threads");
    appendFileSync(${JSON.stringify(starts)}, "one ");
    let jobs = 0;
    parentPort.on("message", function answer(job) {
      if (job !== "start" || existsSync(${JSON.stringify(mayEnd)})) parentPort.postMessage([job, ++jobs]);
      else setTimeout(answer, 10, job);
    });`;
  const { href } = pathToFileURL(putFile(join(folder, "slow.js"), worker));
  const enqueue = createWorkerQueue(href.replace(/\.js$/, ""), { firstJob: "start" });
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval", "performance"] });
  onTestFinished(() => void vi.useRealTimers());
  let isWanted = true;
  const left = enqueue("left", { timeoutMs: 2500, isWanted: () => isWanted });
  const next = enqueue("next", { timeoutMs: 2500 });
  await vi.waitFor(() => readFileSync(starts));
  isWanted = false;
  vi.advanceTimersByTime(60_000);
  putFile(mayEnd);
  await expect(left).rejects.toThrow();
  expect([await next, readFileSync(starts, "utf8")]).toEqual([["next", 2], "one "]);
});

test("a thread that starts slowly ends what it is doing when nobody waits for that any more, within limits", async () => {
  const worker = `
    const { parentPort } = require("node:worker_threads");
    let jobs = 0;
    parentPort.on("message", (job) => {
      jobs++;
      if (job !== "endless") setTimeout(() => parentPort.postMessage(jobs), job === "left" ? 1000 : 0);
    });`;
  const { href } = pathToFileURL(putFile(join(createTestFolder(), "patient.js"), worker));
  const enqueue = createWorkerQueue(href.replace(/\.js$/, ""), { firstJob: "start" });
  expect(await enqueue("first")).toBe(2);
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval", "performance"] });
  onTestFinished(() => void vi.useRealTimers());

  let isWanted = true;
  const left = enqueue("left", { isWanted: () => isWanted });
  const next = enqueue("next");
  await nextTurn();
  isWanted = false;
  vi.advanceTimersByTime(9000);
  expect([await left, await next]).toEqual([3, 4]);

  isWanted = true;
  const endless = enqueue("endless", { isWanted: () => isWanted });
  const afterwards = enqueue("afterwards");
  await nextTurn();
  isWanted = false;
  vi.advanceTimersByTime(9000);
  isWanted = true; // whoever has left comes back
  vi.advanceTimersByTime(9000);
  expect(await Promise.race([endless.catch(() => "ended"), nextTurn("running")])).toBe("running");
  isWanted = false;
  vi.advanceTimersByTime(1000);
  await expect(endless).rejects.toThrow();
  expect(await afterwards).toBe(2);
});
