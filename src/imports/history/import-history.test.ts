import { expect, test, vi } from "vitest";
import { openImportPage, textOf } from "../import-page-stand-in.ts";
import { openImportHistory } from "./import-history.ts";

test("the history says what an import has left out, and how much that is", async () => {
  const run = { entrypoint: "folder-scan", status: "completed", total: 5, processed: 5 };
  const unsupported = ["Knight/knight.lys", "Owl/owl.LYS", "Owl/owl.scad", "LICENSE"].map((name, index) => ({
    itemId: `ignored:${index}`,
    name,
    status: "ignored",
    reason: "unsupported_extension",
    files: 1,
  }));
  openImportPage({
    "GET /api/import-runs?limit=50": {
      runs: [
        { ...run, runId: "a", receipt: { review: 46 } },
        { ...run, runId: "b", receipt: { review: 1 } },
        { ...run, runId: "c", receipt: { review: 0 } },
        { ...run, runId: "d", receipt: { review: 0, failed: 250 } },
        { ...run, runId: "e", receipt: { review: 2, failed: 1 } },
        { ...run, runId: "f", status: "failed", receipt: { failed: 3 } },
        { ...run, runId: "g", status: "failed", receipt: null },
      ],
    },
    "GET /api/import-runs/a": {
      ...run,
      runId: "a",
      receipt: { review: 46 },
      items: [
        { itemId: "unit:1", name: "Knight", status: "review", files: 12 },
        { itemId: "unit:2", name: "Set", status: "imported", reason: "lookalikes_left_out" },
        { itemId: "ignored:5", name: "Known", status: "ignored", reason: "incremental_existing_folder" },
        ...unsupported,
        { itemId: "ignored:4", name: "Closed", status: "ignored", reason: "directory_unreadable" },
      ],
    },
  });
  await openImportHistory();
  const states = [...document.querySelectorAll("#import-history-list .state")].map(({ textContent }) => textContent);
  expect(states).toEqual([
    "Completed, 46 need review",
    "Completed, 1 needs review",
    "Completed",
    "Completed, 250 failed",
    "Completed, 1 failed, 2 need review",
    "Failed",
    "Failed",
  ]);
  document.querySelector<HTMLElement>("#import-history-list [data-run-id=a]")!.click();
  await vi.waitFor(() => expect(textOf("import-run-detail")).toContain("Knight12 filesNeeds review"));
  expect(textOf("import-run-detail")).toContain("7 not imported · 0 failed");
  expect(textOf("import-run-detail")).toContain("Set (without files that look like another asset");
  expect(textOf("import-run-detail"), "after what needs review").toMatch(/review *Closed \(can't be read;/);
  expect(textOf("import-run-detail")).toContain("Unsupported files: 2 .lys, 1 .scad, 1 other");
});

test("an undone import says so, and can't be undone once more", async () => {
  const run = { runId: "a", entrypoint: "file-upload", status: "completed", total: 2, processed: 2 };
  const item = (name: string, assetName: string | null) => ({ itemId: name, name, assetId: name, assetName });
  let items = [item("Knight", "Knight"), item("Owl", null)]; // that one was deleted by hand
  openImportPage({
    "GET /api/import-runs?limit=50": { runs: [run] },
    "GET /api/import-runs/a": () => ({ ...run, items: items.map((one) => ({ ...one, status: "imported" })) }),
    "POST /api/import-runs/a/undo": () => {
      items = [item("Knight", null), item("Owl", null)];
      return { undone: ["Knight"], conflicts: [] };
    },
  });
  await openImportHistory();
  document.querySelector<HTMLElement>("#import-history-list [data-run-id=a]")!.click();
  const undo = () => document.querySelector<HTMLElement>("#import-run-detail [data-action=undo]");
  await vi.waitFor(() => expect(undo()).not.toBeNull());
  expect(textOf("import-run-detail")).toContain("KnightAddedOwlAdded, now deleted");
  undo()!.click();
  await vi.waitFor(() => expect(textOf("dlg-overlay")).toContain("Undo this import?"));
  document.querySelector<HTMLElement>("#dlg-overlay .btn-confirm")!.click();
  await vi.waitFor(() => expect(textOf("import-run-detail")).toContain("KnightAdded, now deleted"));
  expect(undo()).toBeNull();
});
