import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { isOpen, openImportPage, press, textOf } from "../import-page-stand-in.ts";
import { startFolderImport } from "../modal.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(async () => {
  await vi.runOnlyPendingTimersAsync();
  vi.useRealTimers();
});

const folders = (count: number) => ({
  sources: Array.from({ length: count }, (_, index) => ({ index, kind: "folder" })),
});
const preview = { preflight: { preflightVersion: "v1", totals: { create: 1 }, items: [] }, files: [] };
const plan = (count: number) => ({
  "POST /api/import/classify-folders": folders(count),
  "POST /api/scan-preview": preview,
});

async function confirmPlan(paths: string[]) {
  await startFolderImport(paths, { id: "p1", name: "Workshop" });
  press("preflight-confirm-btn");
  await vi.advanceTimersByTimeAsync(0);
}

test("a folder whose grouping is refused is passed over, and the next one is imported as it was planned", async () => {
  const answers = [
    { ambiguityWarning: true, rootHasModelFile: true },
    { jobId: "j2", totalGroups: 2 },
  ];
  const files = [
    { name: "Lamp", status: "imported" },
    { name: "Vase", error: "can't be read" },
  ];
  const { sentTo, fetchModels } = openImportPage({
    ...plan(2),
    "POST /api/scan-and-import": () => answers.shift()!,
    "POST /api/scan-and-import/left-out": {},
    "GET /api/jobs/j2?withoutPlan=1": { status: "done", imported: 1, failed: 1, files },
  });
  await confirmPlan(["/one", "/two"]);
  expect(textOf("dlg-message")).toMatch(/^\/one\n/);
  document.querySelector<HTMLElement>("#dlg-box .btn-cancel")!.click();
  await vi.advanceTimersByTimeAsync(10);

  const asked = sentTo("POST /api/scan-and-import");
  expect(asked.map(({ folderPath }) => folderPath)).toEqual(["/one", "/two"]);
  expect(asked[1]).toMatchObject({ mode: "full", storageMode: "copy", groupingStrategy: "auto", collectionId: "p1" });
  expect(textOf("import-results")).toBe(
    "New 1 · Reused 0 · Ignored 0 · Needs review 0 · Failed 1Vase: can't be readLamp",
  );
  expect(textOf("import-progress")).toBe("[1/2] /one: Skipped (grouping may be wrong, cancelled by user)");
  expect(sentTo("POST /api/scan-and-import/left-out")).toEqual([{ folderPath: "/one", collectionId: "p1" }]);
  expect(fetchModels).toHaveBeenCalled();
});

test("Cancel stops the job once and begins no further folder; the receipt tells what has come in", async () => {
  const job = { status: "running", imported: 0 };
  const { sentTo } = openImportPage({
    ...plan(2),
    "POST /api/scan-and-import": { jobId: "j1", totalGroups: 9 },
    "GET /api/jobs/j1?withoutPlan=1": () => job,
    "POST /api/jobs/j1/cancel": () => Object.assign(job, { status: "cancelling" }),
  });
  await confirmPlan(["/one", "/two"]);
  press("import-folder-cancel-btn");
  expect(isOpen("modal-overlay")).toBe(false);
  await vi.advanceTimersByTimeAsync(5000);
  Object.assign(job, { status: "cancelled", imported: 3 });
  await vi.advanceTimersByTimeAsync(1000);
  expect(sentTo("POST /api/jobs/j1/cancel")).toHaveLength(1);
  expect(sentTo("POST /api/scan-and-import")).toHaveLength(1);
  expect(textOf("app-toast")).toBe("Stopped: 3 imported");
  expect(textOf("import-progress")).toBe("Stopped: 3 imported\n[2/2] /two: Not processed");
  expect(sentTo("POST /api/scan-and-import/left-out")).toMatchObject([{ folderPath: "/two" }]);
});

test("an import goes on when the dialog is closed or the connection is lost, and asks before the page is left", async () => {
  const isLeavingAsked = () => !window.dispatchEvent(new Event("beforeunload", { cancelable: true }));
  let isOffline = false;
  const { sentTo } = openImportPage({
    ...plan(2),
    "POST /api/scan-and-import": () => {
      if (isOffline) throw new TypeError("Failed to fetch");
      return { jobId: "j1", totalGroups: 1 };
    },
    "GET /api/jobs/j1?withoutPlan=1": () => ({ status: isOffline ? "running" : "done", imported: 1 }),
  });
  isOffline = true;
  await confirmPlan(["/one", "/two"]);
  press("import-close-btn");
  await vi.advanceTimersByTimeAsync(60_000);
  expect([isOpen("modal-overlay"), isLeavingAsked()]).toEqual([false, true]);
  isOffline = false;
  await vi.advanceTimersByTimeAsync(3000);
  const paths = sentTo("POST /api/scan-and-import").map(({ folderPath }) => folderPath);
  expect([paths.at(-2), paths.at(-1)]).toEqual(["/one", "/two"]);
  expect([textOf("app-toast"), isLeavingAsked()]).toEqual(["Import results · New 2", false]);
});
