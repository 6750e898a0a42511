import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { LocalFileImportResult } from "../../../common/desktop-records.ts";
import { installDesktopBridge } from "../../shell/desktop-bridge-stand-in.ts";
import { openImportPage, press, textOf } from "../import-page-stand-in.ts";
import { startMixedImport } from "../modal.ts";

beforeEach(() => void vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval"] }));
afterEach(() => void vi.useRealTimers());

const item = { itemId: "local-upload:file:1", displayName: "b.stl", decision: "review", existingAssetId: "old" };
const preview = { preflight: { preflightVersion: "v1", totals: { create: 1 }, items: [item] } };
const reference = (name: string) => ({ compositeRunId: "r1", compositeSourceRef: name });

test("a mix waits while it is paused, reports a source that fails, and keeps each file's own choice", async () => {
  const run = { runId: "r1", status: "paused" };
  const uploads = [() => ({ imported: 1 }), () => Promise.reject(new Error("disk full"))];
  const { sentTo } = openImportPage({
    "POST /api/import/classify-folders": { sources: [{ index: 0, kind: "folder" }] },
    "POST /api/scan-preview": { preflight: { preflightVersion: "v1", items: [] } },
    "POST /api/assets/import-preflight": preview,
    "POST /api/mixed-import/start": {
      runId: "r1",
      sources: [
        { kind: "file", index: 0, sourceRef: "file:1" },
        { kind: "file", index: 1, sourceRef: "file:2" },
        { kind: "folder", index: 0, sourceRef: "folder:1" },
      ],
    },
    "GET /api/import-runs/r1": () => run,
    "POST /api/assets/import": () => uploads.shift()!(),
    "POST /api/mixed-import/r1/source-failed": { success: true },
    "POST /api/scan-and-import": { jobId: "j1" },
    "GET /api/jobs/j1?withoutPlan=1": { status: "done" },
    "POST /api/mixed-import/r1/finish": {
      status: "completed",
      items: [
        { name: "a.stl", status: "imported" },
        { name: "b.stl", status: "failed", error: "disk full" },
      ],
    },
  });
  await startMixedImport([new File(["a"], "a.stl"), new File(["b"], "b.stl"), new File([], "Thumbs.db")], ["/shop"]);
  const keepSecond = document.querySelectorAll<HTMLElement>("#preflight-duplicates [data-choice=keep_both]")[1];
  keepSecond!.click();
  press("preflight-confirm-btn");
  await vi.advanceTimersByTimeAsync(2000);
  expect(sentTo("POST /api/assets/import")).toEqual([]);

  run.status = "running";
  await vi.waitFor(() => expect(textOf("import-progress")).toBe("Import results"));
  const [first, second] = sentTo("POST /api/assets/import");
  expect(first).toMatchObject({ mode: "separate", duplicateDecisions: {}, ...reference("file:1") });
  expect(second).toMatchObject({ duplicateDecisions: { [item.itemId]: "keep_both" }, ...reference("file:2") });
  expect(sentTo("POST /api/mixed-import/r1/source-failed")).toEqual([{ sourceRef: "file:2", error: "disk full" }]);
  expect(sentTo("POST /api/scan-and-import")).toMatchObject([
    { folderPath: "/shop", confirmed: true, ...reference("folder:1") },
  ]);
  expect(textOf("import-results")).toContain("New 1 · Reused 0 · Ignored 0 · Needs review 0 · Failed 1");
});

test("a mix stays whole when its plan is left and made again", async () => {
  const { sentTo } = openImportPage({
    "POST /api/import/classify-folders": { sources: [{ index: 0, kind: "folder" }] },
    "GET /api/models/old": { id: "old", name: "Lamp" },
    "POST /api/scan-preview": preview,
    "POST /api/assets/import-preflight": preview,
  });
  await startMixedImport([new File(["a"], "a.stl")], ["/shop"]);
  press("preflight-back-btn");
  expect(textOf("import-progress")).toBe("Selected 1 file");
  press("import-folder-review-btn");
  await vi.waitFor(() => expect(document.getElementById("import-preflight-pane")).toHaveProperty("hidden", false));
  expect(sentTo("POST /api/scan-preview")).toHaveLength(2);
  await vi.waitFor(() => expect(textOf("preflight-duplicates")).toContain("Existing: Lamp"));
  expect(sentTo("POST /api/assets/import-preflight")).toHaveLength(2);
});

test("a mix ends only after a file that the desktop has stopped waiting for", async () => {
  const job = { status: "running" };
  const { sentTo } = openImportPage({
    "POST /api/import/classify-folders": { sources: [{ index: 0, kind: "folder" }] },
    "POST /api/scan-preview": preview,
    "POST /api/mixed-import/start": { runId: "r1", sources: [{ kind: "file", index: 0, sourceRef: "file:1" }] },
    "GET /api/import-runs/r1": { status: "running" },
    "GET /api/jobs/j1?withoutPlan=1": () => job,
    "POST /api/mixed-import/r1/finish": { status: "completed", items: [] },
  });
  const desktop = installDesktopBridge({
    prepareLocalFileImport: async () => ({ ticketId: "t1", preflight: preview.preflight, sourceCount: 1 }),
    executeLocalFileImport: async () => ({ pending: true, jobId: "j1" }) as LocalFileImportResult,
  });
  await startMixedImport([new File(["a"], "a.stl")], ["/shop"]);
  press("preflight-confirm-btn");
  await vi.advanceTimersByTimeAsync(3000);
  expect(sentTo("POST /api/mixed-import/r1/finish")).toEqual([]);
  job.status = "done";
  await vi.advanceTimersByTimeAsync(2000);
  expect(sentTo("POST /api/mixed-import/r1/finish")).toHaveLength(1);
  desktop.remove();
});
