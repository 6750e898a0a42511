import { afterEach, expect, test, vi } from "vitest";
import type { LocalFileImportResult } from "../../../common/desktop-records.ts";
import { installDesktopBridge } from "../../shell/desktop-bridge-stand-in.ts";
import { isOpen, openImportPage, press, textOf } from "../import-page-stand-in.ts";
import { startLocalFileImport } from "../modal.ts";
import { importProductPackFiles } from "../productpack-import.ts";

const counts = { items: 1, files: 1, bytes: 9, create: 1, reused: 0, ignored: 0, review: 0, failed: 0 };
const preflight = {
  preflightVersion: "plivora.import-preflight.v1",
  readOnly: true,
  status: "ready",
  totals: counts,
  storage: { requiredBytes: 9, availableBytes: 99, enoughSpace: true },
  risks: [],
  items: [{ itemId: "u1", displayName: "a", decision: "create" }],
};
const stl = () => new File(["solid"], "a.stl");

let desktop: ReturnType<typeof installDesktopBridge> | undefined;
afterEach(() => desktop?.remove());

function openDesktopPage(result: Partial<LocalFileImportResult>, plan: object = preflight) {
  const page = openImportPage({ "GET /api/import-runs?limit=50": { runs: [] } });
  const execute = vi.fn(async (_ticketId: string) => result as LocalFileImportResult);
  const cancel = vi.fn(async (_id: string) => ({ ok: true }) as const);
  desktop = installDesktopBridge({
    prepareLocalFileImport: async () => ({ ticketId: "t1", preflight: plan, sourceCount: 1 }),
    executeLocalFileImport: execute,
    cancelLocalFileImport: cancel,
  });
  return { ...page, execute, cancel };
}

const endings = [
  { what: "is new", result: { ok: 1 }, notice: "", opensHistory: false },
  { what: "needs a review", result: { review: 1 }, notice: "Needs review 1", opensHistory: true },
  { what: "is known", result: { duplicate: 1 }, notice: /^The 1 selected file already exists/, opensHistory: false },
  { what: "takes its time", result: { pending: true }, notice: /importing 1 item in background/, opensHistory: false },
];
for (const { what, result, notice, opensHistory } of endings) {
  test(`a dropped file that ${what} is imported without a question, and its outcome is said`, async () => {
    const { execute, fetchModels } = openDesktopPage(result);
    await startLocalFileImport([stl()]);
    expect(execute).toHaveBeenCalledWith("t1", { duplicateDecisions: {}, retryOfRunId: null });
    expect([isOpen("modal-overlay"), isOpen("import-history-overlay")]).toEqual([false, opensHistory]);
    if (notice) expect(textOf("app-toast")).toMatch(notice);
    expect(fetchModels).toHaveBeenCalled();
  });
}

test("a pasted picture, which lies on no disk, is sent by the page itself, with its tags", async () => {
  const answers = { "POST /api/assets/import-preflight": { preflight }, "POST /api/assets/import": { imported: 1 } };
  const { sentTo } = openImportPage(answers);
  desktop = installDesktopBridge({
    getPathsForFiles: () => [""],
    prepareLocalFileImport: () => Promise.reject(new Error("A selected file is no longer available.")),
  });
  await startLocalFileImport([new File(["png"], "image.png")]);
  document.querySelector<HTMLInputElement>("#upload-tags-input")!.value = "工具，机械, home";
  press("preflight-confirm-btn");
  await vi.waitFor(() =>
    expect(sentTo("POST /api/assets/import")).toMatchObject([
      { files: [{ filename: "image.png" }], tags: ["工具", "机械", "home"] },
    ]),
  );
});

test("a failed upload keeps its files for another try", async () => {
  openDesktopPage({ failed: 1 });
  await startLocalFileImport([stl()]);
  expect([isOpen("modal-overlay"), textOf("app-toast")]).toEqual([true, "Import failed"]);
  expect(textOf("upload-detection")).toBe("Automatically recognized: 1 regular file");
});

test("whatever isn't plainly new is shown first; leaving the plan gives the desktop's copies back", async () => {
  const { execute, cancel } = openDesktopPage({ ok: 1 }, { ...preflight, storage: { requiredBytes: 9 } });
  await startLocalFileImport([stl()]);
  expect(execute).not.toHaveBeenCalled();
  expect(textOf("preflight-available-space")).toBe("Unavailable");
  press("preflight-back-btn");
  expect(cancel.mock.calls).toEqual([["t1"]]);
});

test("a plan for new and known files says that the new ones come in, and speaks of no choice", async () => {
  const reason = "mixed_file_outcomes";
  openDesktopPage(
    {},
    {
      ...preflight,
      status: "review",
      totals: { ...counts, files: 2, create: 0, review: 1 },
      risks: ["review_required"],
      items: [{ itemId: "u1", displayName: "a", decision: "review", reason }],
    },
  );
  await startLocalFileImport([stl(), new File(["other"], "b.stl")]);
  expect(textOf("preflight-decisions")).toMatch(/Only what is new will be imported\.$/);
  expect([textOf("preflight-decisions"), textOf("preflight-risks")].join()).not.toMatch(/Keep both|conflict/);
});

test("a product pack that the library has already isn't told as imported", async () => {
  const answer = { id: "lamp", model: { name: "Lamp" }, filesCount: 4 };
  const importAnswering = async (more: object) => {
    openImportPage({ "POST /api/product-pack/import": { ...answer, ...more } });
    await importProductPackFiles([new File(["zip"], "lamp.productpack")], {});
    return textOf("app-toast");
  };
  expect(await importAnswering({ counts: { images: 3 } })).toMatch(/^Product pack imported: Lamp \(3 images/);
  expect(await importAnswering({ reused: true })).toMatch(/already exists, so no duplicate was created/);
});
