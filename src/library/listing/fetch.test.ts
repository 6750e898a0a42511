import { beforeEach, expect, test, vi } from "vitest";
import { type AppContext, standBy } from "../../shell/app-context.ts";
import { createAppContext } from "../../shell/shared-state.ts";
import { LibraryStore } from "../../shell/store.ts";
import { fetchModels, initFetch, readOn, sortedFiltered } from "./fetch.ts";

/** As many assets as a test wants, from `a0` on; a request is answered when the test says so. */
const server = { total: 0, firstId: 0, failing: "", held: null as Promise<void> | null, asked: [] as string[] };
let store: LibraryStore;
let app: AppContext;

beforeEach(async () => {
  document.body.innerHTML = '<p id="library-load-error" hidden></p>';
  localStorage.clear();
  Object.assign(server, { total: 0, firstId: 0, failing: "", held: null, asked: [] });
  vi.stubGlobal("fetch", answer);
  vi.spyOn(console, "error").mockImplementation(() => {});
  store = new LibraryStore();
  store.setFilter({ query: crypto.randomUUID() }); // no list of an earlier test is this one's
  app = createAppContext(store, standBy);
  initFetch(app);
});

async function answer(path: string, options?: { body?: string }): Promise<Response> {
  const { pathname, searchParams } = new URL(path, "http://localhost");
  server.asked.push(pathname);
  const { total, firstId, failing } = server;
  await server.held;
  if (failing && path.includes(failing)) return Response.json({ error: "broken" }, { status: 500 });
  if (pathname === "/api/models/export-resolve") {
    return Response.json({ models: JSON.parse(options?.body ?? "").ids.map(toAsset) });
  }
  if (pathname !== "/api/models") return Response.json(pathname === "/api/stats" ? null : []);
  const page = Number(searchParams.get("page"));
  const limit = Number(searchParams.get("limit"));
  const start = (page - 1) * limit;
  const ids = Array.from({ length: Math.max(0, Math.min(limit, total - start)) }, (_, i) => `a${firstId + start + i}`);
  return Response.json({ models: ids.map(toAsset), total });
}

const toAsset = (id: string) => ({ id, name: id, tags: [] });
const listed = () => sortedFiltered().map((asset) => asset.id);

/** Holds back every answer asked for while `ask` runs; gives the way to let them go. */
function holdBack(ask: () => Promise<void>): () => Promise<void> {
  let release = () => {};
  server.held = new Promise((done) => {
    release = done;
  });
  const asked = ask();
  server.held = null;
  return () => {
    release();
    return asked;
  };
}

test("the list grows by a page, is read again as a whole, and starts anew for another question", async () => {
  server.total = 1200;
  await fetchModels();
  expect(listed()).toHaveLength(500);
  server.firstId = -2; // two new assets push two known ones onto the next page
  await Promise.all([readOn(), readOn()]);
  expect(listed()).toHaveLength(998);
  expect(new Set(listed()).size).toBe(998);
  expect(app.getCurrentPage()).toBe(1);
  await fetchModels();
  expect(listed()).toHaveLength(1000);
  app.setSortBy("name_asc");
  await fetchModels();
  expect(listed()).toHaveLength(500);
});

test("whoever hears of new assets and projects finds them already", async () => {
  const heard: unknown[] = [];
  store.on("models:changed", () => heard.push([app.getModels().length, app.getServerTotal()]));
  store.on("collections:changed", () => heard.push(app.getCollections()));
  server.total = 700;
  await fetchModels();
  expect(heard).toEqual([[500, 700], []]);
});

test("an answer counts unless the question changed or a later answer stands", async () => {
  server.total = 3;
  const early = holdBack(fetchModels);
  server.total = 4;
  const late = holdBack(fetchModels);
  await early();
  expect(listed()).toHaveLength(3); // though a later request is under way
  await late();
  expect(listed()).toHaveLength(4);

  server.total = 5;
  const overtaken = holdBack(fetchModels);
  server.total = 6;
  await fetchModels();
  await overtaken();
  expect(listed()).toHaveLength(6);

  const old = holdBack(fetchModels);
  app.setActiveView({ type: "project", id: "p" });
  server.total = 1;
  await old();
  expect(listed()).toHaveLength(6);
  await fetchModels(1);
  expect(listed()).toHaveLength(1);
});

test("a project that was deleted elsewhere is left for the whole library", async () => {
  server.total = 3;
  app.setActiveView({ type: "project", id: "deleted" });
  await fetchModels();
  expect([app.getActiveView(), listed().length]).toEqual([{ type: "all", id: null }, 3]);
  expect(server.asked.filter((path) => path === "/api/models")).toHaveLength(2);
});

test("pages read on while the list is read again stay in it", async () => {
  server.total = 900;
  await fetchModels();
  const refresh = holdBack(fetchModels);
  await readOn();
  await refresh();
  expect(listed()).toHaveLength(900);
});

test("when the library can't be read, the old list stays under the reason", async () => {
  server.total = 2;
  await fetchModels();
  server.failing = "/api/trash";
  await fetchModels();
  const line = document.getElementById("library-load-error")!;
  expect([listed().length, line.hidden, line.textContent]).toEqual([2, false, expect.stringContaining("broken")]);
  server.failing = "/api/stats"; // the page can do without these
  await fetchModels();
  expect(line.hidden).toBe(true);
});

test("the figures are read once more when the server has surely counted anew", async () => {
  vi.useFakeTimers();
  await fetchModels();
  server.asked = [];
  vi.advanceTimersByTime(4999);
  expect(server.asked).toEqual([]);
  vi.advanceTimersByTime(1);
  expect(server.asked).toEqual(["/api/stats"]);
  vi.useRealTimers();
});

test("recently viewed assets are listed wherever they lie in the library, the latest first", async () => {
  server.total = 2;
  app.setSearchQuery("");
  app.setBrowseHistory(["a7000", "a1"]);
  app.setActiveView({ type: "history", id: null });
  await fetchModels(1);
  expect(listed()).toEqual(["a7000", "a1"]);
  server.failing = "export-resolve";
  await fetchModels();
  expect(listed()).toEqual(["a1"]);
  app.setSearchQuery("a");
  server.asked = [];
  await fetchModels();
  expect(server.asked).not.toContain("/api/models/export-resolve");
});

test("the trash is searched by name", async () => {
  app.setTrashModels([toAsset("Red Dragon"), toAsset("Vase")]);
  app.setActiveView({ type: "trash", id: null });
  app.setSearchQuery("dragon");
  expect(listed()).toEqual(["Red Dragon"]);
});
