import { expect, test, vi } from "vitest";
import { openImportPage, press, textOf } from "../import-page-stand-in.ts";
import { startFolderImport, startLocalFileImport } from "../modal.ts";

test("a plan blames the incremental mode and existing assets only for what they keep out", async () => {
  const items = [
    { itemId: "1", displayName: "Lamp", decision: "ignored", reason: "incremental_existing_folder" },
    { itemId: "2", displayName: "notes.xyz", decision: "ignored", reason: "unsupported_extension" },
    { itemId: "3", displayName: "link", decision: "ignored", reason: "symbolic_link_not_followed" },
    { itemId: "4", displayName: "Vase", decision: "review", reason: "damaged_3mf_archive" },
  ];
  openImportPage({
    "POST /api/import/classify-folders": { sources: [{ index: 0, kind: "folder" }] },
    "POST /api/scan-preview": {
      preflight: { preflightVersion: "v1", totals: { ignored: 3, review: 1 }, risks: ["review_required"], items },
    },
  });
  await startFolderImport(["/shop"]);
  const decisions = textOf("preflight-decisions");
  expect(decisions).toContain("1 item will be ignored by the current incremental rule");
  expect(decisions).toContain("2 items can't be imported");
  expect(decisions).toContain("1 item seems to be damaged or incomplete");
  expect(decisions + textOf("preflight-risks")).not.toContain("conflict");
});

const leaving = [
  {
    pane: "folders",
    start: () => startFolderImport(["/shop"]),
    asks: "POST /api/scan-preview",
    button: "import-folder-review-btn",
  },
  {
    pane: "files",
    start: () => startLocalFileImport([new File(["a"], "a.stl")]),
    asks: "POST /api/assets/import-preflight",
    button: "upload-review-btn",
  },
];
for (const { pane, start, asks, button } of leaving) {
  test(`${pane} can be reviewed again after the dialog was closed in the middle of a review`, async () => {
    let answer = (_: object) => {};
    const late = new Promise<object>((resolve) => {
      answer = resolve;
    });
    const { sentTo } = openImportPage({
      "POST /api/import/classify-folders": { sources: [{ index: 0, kind: "folder" }] },
      [asks]: () => late,
    });
    const review = start();
    await vi.waitFor(() => expect(sentTo(asks)).toHaveLength(1));
    expect(document.getElementById(button)).toHaveProperty("disabled", true);
    press("import-close-btn");
    answer({ preflight: { preflightVersion: "v1", items: [] } });
    await review;
    expect(document.getElementById(button)).toHaveProperty("disabled", false);
  });
}
