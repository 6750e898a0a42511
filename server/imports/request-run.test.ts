/*
 * Runs imports against a store over a test library and reads back what the store kept. A child
 * import passes through the steps in the order they depend on: resolve the context, begin, persist
 * the receipt. With a context its outcomes land in the parent run, without one it gets a run of
 * its own.
 */
import { expect, test } from "vitest";
import { normalizeImportPlan, normalizeImportReceipt } from "../../common/import-contracts.ts";
import { openTestLibrary } from "../../testing/library.ts";
import { createImportRunStore } from "./import-run-store.ts";
import { beginImportRun, persistImportReceipt, resolveCompositeImportContext } from "./request-run.ts";

const MIXED_PLAN = {
  planId: "mixed",
  entrypoint: "mixed-local",
  items: [
    { key: "file", sourceRef: "mixed-local:file:1" },
    { key: "unit-1", sourceRef: "mixed-local:folder:1", name: "First" },
    { key: "unit-2", sourceRef: "mixed-local:folder:1" },
    { key: "unit-3", sourceRef: "mixed-local:folder:1" },
  ],
};
/**
 * One item more than the three units of `mixed-local:folder:1`, so `extra` has no unit to report
 * on.
 */
const CHILD_PLAN = normalizeImportPlan({
  planId: "child",
  entrypoint: "folder-scan",
  items: ["one", "two", "three", "extra"].map((key) => ({ key })),
});

function startMixedRun() {
  const store = createImportRunStore(openTestLibrary());
  store.create(MIXED_PLAN);
  store.start("mixed");
  return store;
}

test("a source of a mixed run reports there, each outcome on its own unit", () => {
  const store = startMixedRun();
  // Paused isn't finished: the context still resolves, and recording outcomes must not resume the
  // run.
  store.pause("mixed");
  const body = { compositeRunId: " mixed ", compositeSourceRef: "mixed-local:folder:1" };
  const composite = resolveCompositeImportContext(store, body);
  beginImportRun(store, CHILD_PLAN, composite);
  // Out of plan order and without `two`: outcomes have to be matched by item, and `unit-2` stays
  // pending.
  const outcomes = [
    { itemId: "three", status: "ignored" },
    { itemId: "extra", status: "failed" },
    { itemId: "one", status: "imported", assetId: "asset" },
  ];
  // The child's own status goes no further, because only its items are recorded in the parent.
  const receipt = normalizeImportReceipt({ plan: CHILD_PLAN, status: "cancelled", items: outcomes });
  persistImportReceipt(store, CHILD_PLAN, receipt, composite);
  expect(store.get("child")).toBeNull();
  const { status, items } = store.get("mixed")!;
  expect(status).toBe("paused");
  expect(items.map((item) => item.status)).toEqual(["pending", "imported", "pending", "ignored"]);
});

test("a request that names no active mixed run and source of it is refused", () => {
  const store = startMixedRun();
  store.create({ ...MIXED_PLAN, planId: "ended" });
  store.requestCancel("ended");
  const resolve = (compositeRunId?: string, compositeSourceRef?: string) => () =>
    resolveCompositeImportContext(store, { compositeRunId, compositeSourceRef });
  expect(resolve()()).toBeNull();
  const refused = (statusCode: number, message: string) => expect.objectContaining({ statusCode, message });
  // The blank source is trimmed to nothing. Half a context is an error, whereas none at all gives
  // null.
  expect(resolve("mixed", " ")).toThrow(refused(400, "Invalid composite import context."));
  expect(resolve("ended", "mixed-local:file:1")).toThrow(refused(409, "Composite import run is not active."));
  expect(resolve("mixed", "mixed-local:file:2")).toThrow(
    refused(409, "Composite import source does not belong to the parent run."),
  );
});

test("a run ends even when its receipt is refused", () => {
  const store = createImportRunStore(openTestLibrary());
  beginImportRun(store, CHILD_PLAN);
  // Made for another plan, so `finish` throws and the run is closed by `fail` instead.
  const foreign = normalizeImportReceipt({ plan: MIXED_PLAN, items: [{ key: "file", status: "imported" }], total: 1 });
  persistImportReceipt(store, CHILD_PLAN, foreign);
  expect(store.get("child")).toMatchObject({ status: "failed", error: expect.stringContaining("does not belong") });
});
