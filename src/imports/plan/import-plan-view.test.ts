import { expect, test } from "vitest";
import { aggregateImportPreflights, failedSourcePreflight, type ImportPreflight } from "./import-plan-view.ts";

const GB = 1024 ** 3;

function source(requiredBytes: number, availableBytes: number | null, totals: Partial<ImportPreflight["totals"]> = {}) {
  const counts = { items: 1, files: 1, bytes: 1, create: 1, reused: 0, ignored: 0, review: 0, failed: 0, ...totals };
  const storage = { requiredBytes, availableBytes, enoughSpace: true };
  return { ...failedSourcePreflight(), status: "ready" as const, risks: [], totals: counts, storage };
}

const plans = [
  { name: "all sources fit", sources: [source(2 * GB, 10 * GB), source(2 * GB, 5 * GB)], status: "ready", risks: [] },
  {
    name: "each source fits, but not all of them",
    sources: [source(3 * GB, 10 * GB), source(3 * GB, 5 * GB)],
    status: "blocked",
    risks: ["insufficient_space"],
  },
  { name: "nobody knows the free space", sources: [source(9 * GB, null)], status: "ready", risks: [] },
  { name: "something needs a look", sources: [source(0, null, { review: 1 }), source(0, null)], status: "review" },
  {
    name: "a source can't be read",
    sources: [source(0, null), failedSourcePreflight("Gone")],
    status: "blocked",
    risks: ["failed_items"],
  },
  {
    name: "some items of an Eagle library are damaged",
    sources: [{ ...source(0, null, { items: 3, failed: 2 }), entrypoint: "eagle-library", risks: ["failed_items"] }],
    status: "review",
    risks: ["damaged_items"],
  },
  {
    name: "all items of an Eagle library are damaged",
    sources: [{ ...source(0, null, { items: 2, failed: 2 }), entrypoint: "eagle-library", risks: ["failed_items"] }],
    status: "blocked",
    risks: ["failed_items"],
  },
  { name: "there is no source", sources: [null, {}], status: "blocked" },
];
for (const { name, sources, status, risks } of plans) {
  test(`the plan is ${status} when ${name}`, () => {
    const view = aggregateImportPreflights(sources, null);
    expect(view.status).toBe(status);
    if (risks) expect(view.risks).toEqual(risks);
  });
}

test("counts add up, and what is no count adds nothing", () => {
  const odd = { ...source(1, 7), totals: { items: "3", files: -2, bytes: Number.NaN, create: 4 } } as never;
  const view = aggregateImportPreflights([source(2, 9, { files: 5 }), odd], null);
  expect(view.totals).toMatchObject({ items: 1, files: 5, bytes: 1, create: 5 });
  expect(view.storage).toEqual({ requiredBytes: 3, availableBytes: 7, enoughSpace: true });
});
