import { expect, test, vi } from "vitest";
import { addAsset } from "../../testing/assets.ts";
import { openTestLibrary } from "../../testing/library.ts";
import { createPreviewScheduler, enqueueAnalysis, type RunPreviewPipeline } from "./asset-pipeline.ts";

const OUTCOMES: { what: string; run: RunPreviewPipeline; status: string; events: number }[] = [
  { what: "a cover", run: async () => "a_preview.png", status: "done", events: 1 },
  { what: "no cover", run: async () => null, status: "failed", events: 0 },
  { what: "a failure", run: () => Promise.reject(new Error("no renderer")), status: "failed", events: 0 },
];
for (const { what, run, status, events } of OUTCOMES) {
  test(`a preview run that ends with ${what} sets the state to ${status}`, async () => {
    const db = openTestLibrary();
    addAsset(db, { id: "a" });
    const emitEvent = vi.fn();
    const pipeline = vi.fn(run);
    const request = { db, DIRS: { covers: "/covers" }, modelId: "a", filePath: "/in/movie.MOV", emitEvent };
    createPreviewScheduler(pipeline)(request);
    expect(pipeline).not.toHaveBeenCalled();

    const readStatus = () => db.prepare("SELECT preview_status FROM models").pluck().get();
    await vi.waitUntil(() => readStatus() !== "pending");
    expect(readStatus()).toBe(status);
    expect(pipeline.mock.calls[0]?.[0]).toMatchObject({ coversDir: "/covers", modelId: "a", generateHover: true });
    expect(emitEvent).toHaveBeenCalledTimes(events);
    const payload = { modelId: "a", coverFile: "a_preview.png" };
    if (events) expect(emitEvent).toHaveBeenCalledWith("asset.preview.generated", "system", "pipeline", payload);
  });
}

test("an analysis is queued with what the file's name tells", () => {
  const db = openTestLibrary();
  addAsset(db, { id: "a", analysis_status: "done" });
  enqueueAnalysis({ db, modelId: "a", filePath: "/in.d/box.stl" });
  enqueueAnalysis({ db, modelId: "a", filePath: "/tmp/1", filename: "x.product.json", mimeType: "text/plain" });
  const jobs = db.prepare<[], { payload: string }>("SELECT * FROM job_queue ORDER BY id").all();
  expect(jobs[0]).toMatchObject({ type: "analyze_asset", modelId: "a", status: "pending" });
  expect(jobs.map((job) => JSON.parse(job.payload))).toEqual([
    {
      modelId: "a",
      filePath: "/in.d/box.stl",
      filename: "/in.d/box.stl",
      mimeType: "model/stl",
      assetType: "3d_model",
    },
    { modelId: "a", filePath: "/tmp/1", filename: "x.product.json", mimeType: "text/plain", assetType: "product" },
  ]);
  expect(db.prepare("SELECT analysis_status FROM models").pluck().get()).toBe("pending");
});

test("a queue that can't be written fails no import", () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const db = openTestLibrary();
  db.pragma("query_only = ON");
  enqueueAnalysis({ db, modelId: "a", filePath: "a.stl" });
  expect(warn).toHaveBeenCalledOnce();
  warn.mockRestore();
});
