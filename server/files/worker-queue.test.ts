import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { createWorkerQueue } from "./worker-queue.ts";

test.skipIf(process.platform === "win32")("a job without an end fails, and the jobs after it are done", async () => {
  const enqueue = createWorkerQueue("server/files/file-digest-worker", { timeoutMs: 300 });
  const path = putFile(join(createTestFolder(), "a.txt"), "abc");
  const endless = enqueue({ id: 1, path: "/dev/zero" });
  const next = enqueue({ id: 2, path });
  await expect(endless).rejects.toThrow();
  expect(await next).toMatchObject({ id: 2, digest: expect.stringMatching(/^ba7816bf/) });
});
