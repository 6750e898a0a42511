import { expect, test } from "vitest";
import { openTestLibrary } from "../../../testing/library.ts";
import { createImportRunStore } from "../import-run-store.ts";
import { resolveCompositeImportContext } from "../request-run.ts";
import { createFolderImportPlan, createFolderImportReceipt } from "./folder-import-adapter.ts";
import { reportToMixedRun } from "./reported-run.ts";

test("when a source of a mixed run fails as a whole, its first unit without an outcome says so", () => {
  const store = createImportRunStore(openTestLibrary());
  const items = ["one", "two", "three"].map((key) => ({ key, sourceRef: "mixed-local:folder:1" }));
  store.create({ planId: "mixed", entrypoint: "mixed-local", items });
  store.start("mixed");
  const body = { compositeRunId: "mixed", compositeSourceRef: "mixed-local:folder:1" };
  const plan = createFolderImportPlan({ planId: "child", items: [{}, {}, {}] });
  const run = reportToMixedRun(store, resolveCompositeImportContext(store, body)!, plan);

  const first = { itemId: plan.items[0]!.key, status: "imported", name: "One", id: "asset" } as const;
  run.report(first, 1);
  expect(store.get("mixed")).toMatchObject({ processed: 1, currentItemId: "two" });
  run.fail(new Error("broken"), createFolderImportReceipt(plan, [first], { status: "failed" }));
  expect(store.get("mixed")).toMatchObject({
    status: "running",
    items: [{ status: "imported", assetId: "asset" }, { error: "Folder import failed." }, { status: "pending" }],
  });
});
