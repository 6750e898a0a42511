/*
 * Drives one site's search page through its real elements, with fetch stubbed and the library
 * holding a single known model. The tests click and type as a user would, then read the requests
 * sent and the text shown. Since the work is asynchronous, they wait for a visible sign of its
 * end, such as the search button being enabled again.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { standBy } from "../shell/app-context.ts";
import type { Asset } from "../shell/assets/library-records.ts";
import { initPlatforms } from "./platforms.ts";

const results = [
  { id: 1, title: "Boat", creator: "anna", likeCount: 1200 },
  { id: 2, title: "Known" },
];
const fetchModels = vi.fn(async () => {});
const ask = vi.fn<typeof fetch>();
const byId = <Kind extends HTMLElement = HTMLElement>(id: string) => document.getElementById(id) as Kind;
const buttons = () => [...byId("mmf-results-grid").querySelectorAll("button")];
const requests = () => ask.mock.calls.map(([path, options]) => `${options?.method ?? "GET"} ${path}`);

beforeEach(() => {
  // Only the elements of mmf are built, so the setup skips the other sites.
  const parts = ["page", "results-header", "results-title", "results-grid", "pagination-top", "pagination-bottom"];
  document.body.innerHTML = `<input id="mmf-search-q"><select id="mmf-sort"><option>popular</select>
    <button id="mmf-search-btn"></button><button id="mmf-select-all"></button><input id="mmf-token">
    <button id="mmf-save-btn"></button><i id="mmf-save-ok" hidden></i>
    <button id="mmf-batch-dl" hidden>Download <b id="mmf-sel-count"></b></button>
    ${parts.map((part) => `<div id="mmf-${part}"></div>`).join("")}`;
  // The modelId is the text "2" while the result's id is the number 2, so this also covers the
  // comparison across types.
  const known = { id: "a", modelId: "2", source: "mmf" } as Asset;
  // Every address but the one for tokens gets the list of results, the grab request included.
  ask.mockReset().mockImplementation(async (path) => {
    if (path === "/api/platform-auth") return Response.json({ mmfSet: true });
    return Response.json({ list: results, total: 480 });
  });
  vi.stubGlobal("fetch", ask);
  initPlatforms({ ...standBy, getModels: () => [known], fetchModels });
});

async function search(text: string): Promise<void> {
  byId<HTMLInputElement>("mmf-search-q").value = text;
  byId("mmf-search-btn").click();
  await vi.waitFor(() => expect(byId<HTMLButtonElement>("mmf-search-btn").disabled).toBe(false));
}

test("a search lists its results by pages, and what the library has can't be fetched again", async () => {
  await search("boat & sail");
  expect(requests()).toContain("GET /api/mmf/search?q=boat+%26+sail&limit=48&offset=0&sort=popular");
  // 480 results at 48 to a page make 10 pages.
  expect(byId("mmf-results-title").textContent).toContain("480 results · Page 1/10");
  expect(byId("mmf-pagination-top").textContent).toBe("‹12…10›");
  expect(buttons().map(({ disabled }) => disabled)).toEqual([false, true]);
  // The last button is the arrow, so the one before it is page 10. There the numbers are 1, 9 and
  // 10, with a gap after 1.
  [...byId("mmf-pagination-bottom").querySelectorAll("button")].at(-2)!.click();
  await vi.waitFor(() => expect(byId("mmf-pagination-top").textContent).toBe("‹1…910›"));
});

test("selected results are fetched together, and then listed anew", async () => {
  await search("boat");
  byId("mmf-select-all").click();
  // Two cards are listed but only one is counted, because the checkbox of the known model is
  // disabled.
  expect([byId("mmf-batch-dl").hidden, byId("mmf-sel-count").textContent]).toEqual([false, "1"]);
  // Forgets the first search, so that the list below holds just what the batch download sends.
  ask.mockClear();
  byId("mmf-batch-dl").click();
  await vi.waitFor(() => expect(byId("mmf-batch-dl").hidden).toBe(true));
  expect(requests()).toEqual(["POST /api/mmf/grab", expect.stringContaining("/api/mmf/search")]);
  expect(fetchModels).toHaveBeenCalled();
});

test("a refused search says why and can be tried again; nothing found says so, too", async () => {
  // The refusal comes with status 200 and is told only by the error in the body.
  ask.mockImplementation(async () => Response.json({ error: "Token needed" }));
  await search("boat");
  expect(byId("mmf-results-grid").textContent).toBe("Token needed");
  ask.mockImplementation(async () => Response.json({ list: [], total: 0 }));
  await search("boat");
  expect(byId("mmf-results-grid").textContent).toBe("No matching models found");
});

test("a token goes to the server and never stays in the page", async () => {
  const field = byId<HTMLInputElement>("mmf-token");
  // The placeholder shows that the saved state has arrived. Waiting for it keeps that answer from
  // emptying the field after the token is typed.
  await vi.waitFor(() => expect(field.placeholder).toBe("Saved securely"));
  field.value = " secret ";
  byId("mmf-save-btn").click();
  await vi.waitFor(() => expect(byId("mmf-save-ok").hidden).toBe(false));
  expect([field.value, ask.mock.lastCall?.[1]?.body]).toEqual(["", '{"mmf":"secret"}']);
});
