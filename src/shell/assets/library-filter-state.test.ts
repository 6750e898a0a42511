import { expect, test } from "vitest";
import { mergeLibraryFilters, normalizeLibraryFilters } from "./library-filter-state.ts";

const normalForms = [
  { given: { scope: { type: " tag ", id: "" } }, gives: { scope: { type: "tag", id: null } } },
  { given: { scope: { type: "folder", id: "x" } }, gives: { scope: { type: "all", id: null } } },
  { given: { scope: { type: "project", id: 12 } }, gives: { scope: { type: "project", id: "12" } } },
  { given: { fileFormats: [".STL", "stl", " ..obj ", "."] }, gives: { fileFormats: ["stl", "obj"] } },
  { given: { coverStates: ["MISSING", "present"] }, gives: { coverStates: ["missing"] } },
  { given: { projects: ["a", "A", "a", null] }, gives: { projects: ["a", "A"] } },
  { given: { tags: "no list" }, gives: { tags: [] } },
  { given: { query: "  cat ", sortBy: "" }, gives: { query: "cat", sortBy: "addedAt_desc" } },
  { given: { page: "3" }, gives: { page: 3 } },
  { given: { page: "-2" }, gives: { page: 1 } },
  { given: { page: "x" }, gives: { page: 1 } },
  { given: { viewMode: "List" }, gives: { viewMode: "grid" } },
  { given: null, gives: { scope: { type: "all", id: null }, page: 1, viewMode: "grid" } },
];
for (const { given, gives } of normalForms) {
  test(`${JSON.stringify(given)} becomes ${JSON.stringify(gives)}`, () => {
    expect(normalizeLibraryFilters(given)).toMatchObject(gives);
  });
}

const patches = [
  { patch: { query: "cat" }, page: 1 },
  { patch: { scope: undefined }, page: 1 },
  { patch: { optionalFields: ["rating"] }, page: 4 },
  { patch: { viewMode: "list" as const }, page: 4 },
  { patch: { page: 7 }, page: 7 },
  { patch: { tags: ["x"] }, options: { resetPage: false }, page: 4 },
];
for (const { patch, options, page } of patches) {
  test(`on page 4, ${JSON.stringify(patch)} ${options ? "without reset " : ""}leads to page ${page}`, () => {
    expect(mergeLibraryFilters(normalizeLibraryFilters({ page: 4 }), patch, options).page).toBe(page);
  });
}
