import { expect, test } from "vitest";
import { createFolderImportPlan } from "./folder-import-adapter.ts";
import { createFolderImportJobs, type FolderImportJob, folderImportProgress } from "./folder-import-jobs.ts";

const job: FolderImportJob = {
  status: "running",
  done: 0,
  total: 1,
  taskId: null,
  contractVersion: "plivora.batch-tasks.v1",
  planId: "a",
  planVersion: "plivora.import-plan.v1",
  importPlan: createFolderImportPlan({ planId: "a", items: [{}] }),
  progress: folderImportProgress(0, 1),
  collection: { id: null, name: "In" },
  startedAt: 0,
};

test("of two requests for a folder, the second gets the job of the first", async () => {
  const jobs = createFolderImportJobs();
  const [first, second] = [jobs.claim("/in/Models"), jobs.claim("/in/models/")];
  expect(await jobs.claim("/in/other")).toHaveProperty("claim");
  const { claim } = await first;
  claim!.begin("a", job, () => {});
  expect(await second).toEqual({ running: { jobId: "a", job } });
  claim!.release();
  expect(await jobs.claim("/in/models")).toHaveProperty("claim");
  expect(jobs.get("a")).toBe(job);
});

test("when the first request lets go of the folder, exactly one other goes on", async () => {
  const jobs = createFolderImportJobs();
  const { claim } = await jobs.claim("/in");
  const others = [jobs.claim("/in"), jobs.claim("/in")];
  claim!.release();
  const next = await Promise.race(others);
  claim!.release(); // twice does no harm to the next one
  next.claim!.begin("b", job, () => {});
  expect((await Promise.all(others)).map(({ running }) => running?.jobId)).toEqual([undefined, "b"]);
});
