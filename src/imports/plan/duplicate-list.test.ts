import { expect, test, vi } from "vitest";
import { ALL_NEW_CONTENT } from "../../../common/import-questions.ts";
import { openImportPage, press, textOf } from "../import-page-stand-in.ts";
import { startFolderImport } from "../modal.ts";

type Decisions = Record<string, string>;

/** A folder whose units have the given reasons; one without a reason is a true copy. The server applies the answers. */
function openFolder(reasons: readonly (string | null)[]) {
  const plan = (decisions: Decisions) => {
    const files = reasons.map((reason, index) => {
      const decisionKey = `k${index}`;
      const toAll = reason !== "primary_fingerprint_conflict" && decisions[ALL_NEW_CONTENT];
      const isOpen = reason && !decisions[decisionKey] && !toAll;
      const decision = isOpen ? "review" : reason ? "create" : "reused";
      return { name: `Unit ${index}`, decisionKey, existingId: "old", decision, originalReason: reason, fileCount: 2 };
    });
    const items = files.map(({ decision, originalReason }, index) => ({
      itemId: String(index),
      decision,
      reason: decision === "review" ? originalReason : "user_keep_both",
      existingAssetId: "old",
    }));
    return { preflight: { preflightVersion: "v1", totals: { create: 1 }, items }, files };
  };
  const page = openImportPage({
    "POST /api/import/classify-folders": { sources: [{ index: 0, kind: "folder" }] },
    "POST /api/scan-preview": () => plan(page.sentTo("POST /api/scan-preview").at(-1)!.duplicateDecisions as Decisions),
    "POST /api/scan-and-import": { imported: 1, review: 1 },
    "GET /api/models/old": { id: "old", name: "Lamp", files: [{}, {}], totalSizeBytes: 10 },
    "GET /api/models/old/size-on-disk": { bytes: 2048 },
  });
  return page;
}

const rows = () => [...document.querySelectorAll<HTMLElement>("#preflight-duplicates .dupe")];
const describe = (row: HTMLElement) =>
  `${/Unit \d+/.exec(row.textContent!)![0]} ${row.querySelector(".active")?.textContent ?? "?"}`;

async function click(button: Element | null | undefined) {
  (button as HTMLElement).click();
  await vi.waitFor(() => expect(document.getElementById("preflight-confirm-btn")).toHaveProperty("disabled", false));
}

test("open questions come first, likely copies last among them, and an answered one keeps its place", async () => {
  const name = "same_name_different_content";
  const copy = "primary_fingerprint_conflict";
  const { sentTo } = openFolder([null, copy, name, name, "same_source_changed"]);
  await startFolderImport(["/shop"]);
  expect(rows().map(describe)).toEqual(["Unit 2 ?", "Unit 3 ?", "Unit 4 ?", "Unit 1 ?", "Unit 0 Use existing"]);

  const useExisting = rows()[1]!.querySelector<HTMLElement>("[data-choice=reuse_existing]")!;
  useExisting.focus();
  await click(useExisting);
  expect(rows().map(describe)).toEqual([
    "Unit 2 ?",
    "Unit 3 Use existing",
    "Unit 4 ?",
    "Unit 1 ?",
    "Unit 0 Use existing",
  ]);
  expect(document.activeElement).toBe(useExisting);

  await click(document.getElementById("preflight-keep-all-btn"));
  const kept = ["Unit 1 ?", "Unit 0 Use existing", "Unit 2 Keep both", "Unit 3 Use existing", "Unit 4 Keep both"];
  expect(rows().map(describe)).toEqual(kept);
  expect(document.getElementById("preflight-keep-all-btn")!.getAttribute("aria-pressed")).toBe("true");

  press("preflight-confirm-btn");
  await vi.waitFor(() => expect(textOf("import-results")).toContain("“Review Import” shows the questions again"));
  const answers = { k3: "reuse_existing" };
  expect(sentTo("POST /api/scan-and-import")[0]!.duplicateDecisions).toEqual({
    ...answers,
    [ALL_NEW_CONTENT]: "keep_both",
  });
  press("import-folder-review-btn"); // what has been kept is in the library now, and would come in again
  await vi.waitFor(() => expect(sentTo("POST /api/scan-preview").at(-1)!.duplicateDecisions).toEqual(answers));
});

test("the differences tell how large the existing files are now, not what they had at their import", async () => {
  openFolder(["same_name_different_content"]);
  await startFolderImport(["/shop"]);
  await click(rows()[0]!.querySelector(".btn"));
  await vi.waitFor(() => expect(rows()[0]!.textContent).toContain("existing: 2 files / 2.0 KB"));
});

test("a long list says how many questions more there are, and each answer makes room for another one", async () => {
  openFolder(Array.from({ length: 146 }, () => "same_name_different_content"));
  await startFolderImport(["/shop", "/shop"]); // named twice, it is one folder
  expect([rows().length, textOf("preflight-more-questions")]).toEqual([100, "…46 more questions"]);
  await click(rows()[0]!.querySelector("[data-choice=keep_both]"));
  expect([rows().length, textOf("preflight-more-questions")]).toEqual([101, "…45 more questions"]);
  await click(document.getElementById("preflight-keep-all-btn"));
  expect(textOf("preflight-more-questions")).toBe("");
});
