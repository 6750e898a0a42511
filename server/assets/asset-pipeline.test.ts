import { expect, test, vi } from "vitest";
import { addAsset } from "../../testing/assets.ts";
import { openTestLibrary } from "../../testing/library.ts";
import { createPreviewScheduler, enqueueAnalysis, type RunPreviewPipeline, showStatus } from "./asset-pipeline.ts";

const OUTCOMES: { what: string; run: RunPreviewPipeline; status: string; events: number }[] = [
  { what: "a cover", run: async () => "a_preview.png", status: "done", events: 1 },
  { what: "no cover", run: async () => null, status: "failed", events: 0 },
  { what: "a failure", run: () => Promise.reject(new Error("no renderer")), status: "failed", events: 0 },
];
for (const { what, run, status, events } of OUTCOMES) {
  test(`a preview run that ends with ${what} sets the state to ${status}`, async () => {
    const db = openTestLibrary();
    addAsset(db, { id: "a", files: [{ name: "movie.MOV", localName: "movie.MOV" }] });
    const emitEvent = vi.fn();
    const pipeline = vi.fn(run);
    const request = {
      db,
      DIRS: { downloads: "/in", covers: "/covers" },
      modelId: "a",
      filePath: "/in/movie.MOV",
      emitEvent,
    };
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

test("only the main file's preview and analysis show at the asset", async () => {
  const db = openTestLibrary();
  const DIRS = { downloads: "/in", covers: "/covers" };
  addAsset(db, { id: "a", files: ["photo.jpg", "vase.stl"].map((name) => ({ name, localName: name })) });
  const readStates = () => db.prepare("SELECT preview_status, analysis_status FROM models").raw().get();
  const schedulePreview = createPreviewScheduler(async () => null);
  for (const [name, states] of [
    ["photo.jpg", ["pending", "pending"]],
    ["vase.stl", ["failed", "error"]],
  ] as const) {
    const file = { db, DIRS, modelId: "a", filePath: `/in/${name}` };
    await schedulePreview(file);
    showStatus("analysis_status", file, "error");
    expect(readStates()).toEqual(states);
  }
});

test("an analysis is queued with what the file's name tells", () => {
  const db = openTestLibrary();
  const DIRS = { downloads: "/in.d" };
  addAsset(db, { id: "a", files: [{ name: "box.stl", localName: "box.stl" }], analysis_status: "done" });
  enqueueAnalysis({ db, DIRS, modelId: "a", filePath: "/in.d/box.stl" });
  enqueueAnalysis({ db, DIRS, modelId: "a", filePath: "/tmp/1", filename: "x.product.json", mimeType: "text/plain" });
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
  enqueueAnalysis({ db, DIRS: { downloads: "/in" }, modelId: "a", filePath: "a.stl" });
  expect(warn).toHaveBeenCalledOnce();
  warn.mockRestore();
});
