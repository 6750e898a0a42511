/*
 * Checks that resolving assets for an export gives the complete set or an error the user can read.
 * The API is replaced by mocks that also count the requests, so the tests see when reading stops
 * as well as what comes out.
 */
import { expect, test, vi } from "vitest";
import { exportErrorMessage, resolveCollectionExport, resolveSelectionExport } from "./export-resolution.ts";

/** A project whose asset list may change its length from one page to the next. */
function serveProject(totals: readonly number[]) {
  const get = vi.fn(async (path: string) => {
    const query = new URL(path, location.href).searchParams;
    const [page, limit] = [Number(query.get("page")), Number(query.get("limit"))];
    // Past the end of `totals` its last entry repeats, so a single number means a project that
    // stays the same.
    const total = totals[Math.min(page, totals.length) - 1]!;
    // The last page is short: with 12,001 assets and a limit of 5,000, page 3 holds 2,001.
    const length = Math.max(0, Math.min(limit, total - (page - 1) * limit));
    return { total, models: Array.from({ length }, (_, index) => ({ id: `${page}-${index}`, name: "", tags: [] })) };
  });
  return { get: get as never, pages: () => get.mock.calls.length };
}

/**
 * The second project changes on page 3, so the message counts the 10,000 assets read before it;
 * the third is refused after its first page.
 */
const projects = [
  { assets: "12,001", totals: [12_001], pages: 3, outcome: 12_001 },
  {
    assets: "12,001 and then 12,002",
    totals: [12_001, 12_001, 12_002],
    pages: 3,
    outcome:
      "The project changed while the export was being prepared: 12,001 assets expected, 10,000 read. Please try again.",
  },
  {
    assets: "50,001",
    totals: [50_001],
    pages: 1,
    outcome: "This export has 50,001 assets; the limit is 50,000 per export. Split it into several projects.",
  },
];
for (const { assets, totals, pages, outcome } of projects) {
  test(`a project of ${assets} assets is ${typeof outcome === "number" ? "read whole" : "refused"}`, async () => {
    const project = serveProject(totals);
    const resolved = resolveCollectionExport(project, " a b ").then(
      (answer) => answer.assets.length,
      exportErrorMessage,
    );
    expect(await resolved).toBe(outcome);
    expect(project.pages()).toBe(pages);
  });
}

test("a selection is exported whole or not at all", async () => {
  const asset = { id: "a", name: "", tags: [] };
  const post = vi.fn(async () => ({ requested: 2, resolved: 1, missingIds: ["b"], models: [asset] }));
  const api = { post: post as never };
  // Trimming, dropping blanks and removing repeats leave two of these four ids.
  const refused = await resolveSelectionExport(api, ["a", " b", "a", ""]).catch(exportErrorMessage);
  expect(refused).toBe("1 selected asset was deleted or is no longer available. Refresh the library and select again.");
  expect(post.mock.calls).toEqual([["/api/models/export-resolve", { ids: ["a", "b"] }]]);
  expect((await resolveSelectionExport(api, [])).assets).toEqual([]);
  // Still one call, since an empty selection is answered without a request.
  expect(post).toHaveBeenCalledOnce();
});
