import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { expect, test, vi } from "vitest";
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
