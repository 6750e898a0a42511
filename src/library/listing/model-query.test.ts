import { expect, test } from "vitest";
import { normalizeLibraryFilters } from "../../shell/assets/library-filter-state.ts";
import { buildModelQuery, isNarrowed } from "./model-query.ts";

const FIRST_PAGE = "page=1&limit=500&sort=date";

const queries = [
  { filters: {}, query: FIRST_PAGE },
  { filters: { sortBy: "addedAt_asc" }, query: "page=1&limit=500&sort=date_asc" },
  { filters: { sortBy: "constructor" }, query: FIRST_PAGE },
  { filters: { query: "a&b", tags: ["x", "y"] }, query: `${FIRST_PAGE}&q=a%26b&tag_any=x%2Cy` },
  { filters: { dateRanges: ["7d", "365d", "30d"] }, query: `${FIRST_PAGE}&date_range=365d` },
  {
    filters: { sources: ["web"], ratings: ["5"], scope: { type: "source", id: "local" } },
    query: `${FIRST_PAGE}&source=local&rating_any=5`,
  },
  { filters: { scope: { type: "inbox", id: null } }, query: `${FIRST_PAGE}&inbox_status=inbox` },
  { filters: { scope: { type: "smart", id: "s1" } }, query: `${FIRST_PAGE}&collection=s1` },
];
for (const { filters, query } of queries) {
  test(`${JSON.stringify(filters)} asks for ${query}`, () => {
    expect(buildModelQuery(normalizeLibraryFilters(filters)).toString()).toBe(query);
  });
}

test("a project narrows nothing by itself, a filter in it does", () => {
  const scope = { type: "project", id: "p1" };
  expect(isNarrowed(normalizeLibraryFilters({ scope }))).toBe(false);
  expect(isNarrowed(normalizeLibraryFilters({ scope, ratings: ["0"] }))).toBe(true);
});
