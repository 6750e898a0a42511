import { beforeEach, expect, test, vi } from "vitest";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import page from "../../../index.html?raw";
import { standBy } from "../../shell/app-context.ts";
import type { Asset, Collection } from "../../shell/assets/library-records.ts";
import { libraryStore } from "../../shell/store.ts";
import { saveNotesNow } from "../info/asset-notes.ts";
import { registerBuiltinDetailAdapters } from "./builtin-adapters.ts";
import { closeRightPanel, initDetail, navigateDetail, openDetail, openDetailById } from "./detail.ts";
import { pickDetailAdapter, registerDetailAdapter } from "./detail-adapters.ts";

vi.mock("../../preview/viewer/viewer.ts", () => ({ loadModelPreview() {}, resetViewer() {}, clearViewerObject() {} }));
vi.mock("../files/file-thumbnails.ts", () => ({
  cancelFileThumbnails() {},
  queueFileThumbnails() {},
  fileThumbnailUrl: () => "",
}));

let openId: string | null;
let models: Asset[];
let collections: Collection[];
let requests: { call: string; body: Record<string, unknown> }[];
/** Answers to come, as records or as they are; what isn't listed is answered at once with an empty record. */
let answers: Record<string, () => Promise<unknown>>;

beforeEach(() => {
  document.body.innerHTML = /<body[^>]*>([\s\S]*)<\/body>/.exec(page)![1]!;
  openId = null;
  collections = [];
  requests = [];
  answers = {};
  models = ["a", "b", "c"].map((id) => ({ id, name: id.toUpperCase(), tags: ["Old"], notes: `notes of ${id}` }));
  vi.stubGlobal("fetch", async (path: string, { method = "GET", body = "{}" }: RequestInit = {}) => {
    const call = `${method} ${path}`;
    requests.push({ call, body: JSON.parse(String(body)) });
    const answer = await answers[call]?.();
    return answer instanceof Response ? answer : Response.json(answer ?? {});
  });
  initDetail({
    ...standBy,
    getModels: () => models,
    getCollections: () => collections,
    sortedFiltered: () => models,
    getCurrentModelId: () => openId,
    setCurrentModelId: (id) => (openId = id),
  });
});

const field = <Kind extends HTMLElement = HTMLInputElement>(id: string) => document.getElementById(id) as Kind;
const changes = () => requests.filter(({ call }) => call.startsWith("PATCH")).map(({ call, body }) => [call, body]);
const isOpen = () => field("app-body").classList.contains("rp-open");

function type(id: string, text: string, key?: string) {
  field(id).value = text;
  field(id).dispatchEvent(key ? new KeyboardEvent("keydown", { key }) : new Event("input"));
}

test("notes that were just typed are sent once, for their own asset, when another one is opened or all is left", () => {
  openDetail("a");
  type("model-notes", "for a");
  openDetail("b");
  expect(field("model-notes").value).toBe("notes of b");
  type("model-notes", "for b");
  closeRightPanel();
  openDetail("c");
  type("model-notes", "for c");
  for (const moment of ["beforeunload", "pagehide"]) window.dispatchEvent(new Event(moment));
  expect(changes()).toEqual([
    ["PATCH /api/models/a", { notes: "for a" }],
    ["PATCH /api/models/b", { notes: "for b" }],
    ["PATCH /api/models/c", { notes: "for c" }],
  ]);
});

test("notes that wait behind a slow change of their asset go with the page", async () => {
  let answer = () => {};
  const slowAnswer = new Promise<void>((resolve) => (answer = resolve));
  answers = { "PATCH /api/models/a": () => slowAnswer };
  openDetail("a");
  for (const text of ["first", "second"]) {
    type("model-notes", text);
    saveNotesNow();
  }
  window.dispatchEvent(new Event("pagehide"));
  expect(changes().map(([, body]) => body)).toEqual([{ notes: "first" }, { notes: "second" }]);
  answer();
  await vi.waitFor(() => expect(changes()).toHaveLength(3)); // a page that stays goes on
});

test("notes that the server couldn't take are shown and sent until it does, unless their asset is gone", async () => {
  vi.useFakeTimers();
  answers = {
    "PATCH /api/models/a": async () => Promise.reject(new TypeError("Failed to fetch")),
    "PATCH /api/models/b": async () => Response.json({ error: "This browser isn't known." }, { status: 401 }),
    "PATCH /api/models/c": async () => Response.json({ error: "Asset not found." }, { status: 404 }),
  };
  for (const id of ["a", "b", "c"]) {
    openDetail(id);
    type("model-notes", `for ${id}`);
    await vi.advanceTimersByTimeAsync(1000);
  }
  models = models.map((asset) => ({ ...asset, notes: "as the server has them" }));
  openDetail("a");
  expect(field("model-notes").value).toBe("for a");
  expect(window.dispatchEvent(new Event("beforeunload", { cancelable: true }))).toBe(false);
  answers = {};
  requests = [];
  await vi.advanceTimersByTimeAsync(10_000);
  vi.useRealTimers();
  expect(changes()).toEqual([
    ["PATCH /api/models/a", { notes: "for a" }],
    ["PATCH /api/models/b", { notes: "for b" }],
  ]);
});

test("two quick changes of the tags both stay, and a late answer is not drawn on another asset", async () => {
  openDetail("a");
  let answerFirst = () => {};
  answers["PATCH /api/models/a"] = () => new Promise<void>((done) => (answerFirst = done));
  type("add-tag-input", "one", "Enter");
  type("add-tag-input", "two", "Enter");
  openDetail("b");
  await vi.waitFor(() => expect(changes()).toHaveLength(1));
  answers = {};
  answerFirst();
  await vi.waitFor(() => expect(models[0]!.tags).toEqual(["Old", "one", "two"]));
  expect(changes().map(([, body]) => body)).toEqual([
    { tags: ["Old", "one"], formerTags: ["Old"] },
    { tags: ["Old", "one", "two"], formerTags: ["Old", "one"] },
  ]);
  expect(field("tag-editor").textContent).toBe("Old");
});

test("a tag that was typed without Enter goes to its own asset when another one is opened or the panel closed, but by Escape", async () => {
  openDetail("a");
  type("add-tag-input", "gift");
  openDetail("a"); // drawn anew, as after a save
  expect(field("add-tag-input").value).toBe("gift");
  openDetail("b");
  expect(field("add-tag-input").value).toBe("");
  type("add-tag-input", "toy");
  closeRightPanel();
  openDetail("c");
  type("add-tag-input", "half", "Escape");
  closeRightPanel(); // as the key does
  await vi.waitFor(() => expect(models.map(({ tags }) => tags)).toEqual([["Old", "gift"], ["Old", "toy"], ["Old"]]));
  expect(changes()).toHaveLength(2);
});

test("an asset that isn't loaded is read with its tags as they are, unless the user has gone on meanwhile", async () => {
  answers["GET /api/models/far"] = async () => ({ id: "far", name: "Far", tags: ["small"] });
  answers["POST /api/models/export-resolve"] = async () => ({ models: [{ id: "far", tags: ["Small"] }] });
  expect(await openDetailById("far")).toBe(true);
  expect([field("detail-name").textContent, field("tag-editor").textContent]).toEqual(["Far", "Small"]);
  closeRightPanel();
  const late = openDetailById("far");
  openDetail("a");
  expect([await late, field("detail-name").textContent]).toEqual([false, "A"]);
});

test("an asset that can't be previewed says why; nobody is sent to a list without anything to click", async () => {
  const textOf = async (files: AssetFileEntry[]) => {
    models = [{ id: "model", name: "Model", tags: [], assetType: "3d_model", files }];
    openDetail("model");
    await new Promise((done) => setTimeout(done)); // a preview begins a moment later
    const text = field("viewer-placeholder").textContent;
    closeRightPanel();
    return text;
  };
  expect(await textOf([local("ship.blend")])).toBe("BLEND file (no built-in preview)");
  expect(await textOf([])).toBe("No local file");
  expect(await textOf([{ name: "far.stl", url: "https://models.example/far.stl" } as AssetFileEntry])).toContain(
    "Click a file",
  );
});

test("what the server finds out about the open asset is shown, and what is being written stays", () => {
  openDetail("a");
  const exporting = field<HTMLButtonElement>("detail-export-btn");
  expect([exporting.disabled, field("analyze-btn").hidden]).toEqual([true, true]);
  field("model-notes").value = "half a sen";
  models = [{ ...models[0]!, analysis_status: "done", files: [local("a.stl")] }];
  libraryStore.emit("models:changed");
  expect([exporting.disabled, field("analyze-btn").hidden]).toEqual([false, false]);
  expect(field("asset-meta-rows").textContent).toBe("Files1 / 1 downloadedAnalysisDone");
  expect(field("model-notes").value).toBe("half a sen");
});

test("an asset that has its cover isn't said to wait for one", () => {
  const rowsOf = (preview: Partial<Asset>) => {
    models = [{ ...models[0]!, ...preview }];
    openDetail("a");
    return field("asset-meta-rows").textContent;
  };
  expect(rowsOf({ preview_status: "pending" })).toContain("Preview");
  expect(rowsOf({ preview_status: "pending", cover: "old.png" })).not.toContain("Preview");
});

test("what was changed elsewhere is shown at once, so that nothing is built on what was there before", () => {
  openDetail("a");
  const news = { name: "New", tags: ["New"], rating: 4, notes: "written in the other window" };
  models = [{ ...models[0]!, ...news, files: [local("a_v2.stl")] }];
  libraryStore.emit("models:changed");
  expect(field("detail-name").textContent).toBe("New");
  expect(field("tag-editor").textContent).toBe("New");
  expect(document.querySelectorAll("#rating-stars .on")).toHaveLength(4);
  expect(field("model-notes").value).toBe("written in the other window");
  expect(field("model-file-strip").textContent).toContain("a_v2.stl");
});

test("an open asset that a change elsewhere has taken out of the list shows that change, too", async () => {
  const asset = { ...models[0]!, id: "changed", version: 1 };
  const read = async (notes: string, version: number) => {
    const news = { ...asset, notes, version };
    const isRead = new Promise<void>((resolve) => {
      answers["POST /api/models/export-resolve"] = async () => ({ models: [news] });
      answers["GET /api/models/changed"] = async () => {
        resolve();
        return news;
      };
    });
    libraryStore.emit("models:changed");
    await isRead;
  };
  models = [asset];
  openDetail("changed");
  models = [];
  await read("written for many", 2);
  await vi.waitFor(() => expect(field("model-notes").value).toBe("written for many"));
  await read("read before that", 1);
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(field("model-notes").value).toBe("written for many");
});

test("an asset can be put into projects, and one that was put into a smart view is in none", () => {
  collections = [
    { id: "p", name: "Project" },
    { id: "v", name: "View", type: "smart" },
  ];
  const select = field<HTMLSelectElement>("model-collection-select");
  const shown = ["p", "v"].map((collectionId) => {
    models = [{ ...models[0]!, collectionId }];
    openDetail("a");
    return select.selectedOptions[0]?.textContent;
  });
  expect([select.options.length, ...shown]).toEqual([2, "Project", "— Uncategorized —"]);
});

test("the arrow keys lead through the list and stop at its ends", () => {
  openDetail("b");
  navigateDetail(1);
  navigateDetail(1);
  expect(openId).toBe("c");
  navigateDetail(-5);
  expect(openId).toBe("c");
});

test("an adapter that refuses to be left keeps its asset open, but a broken one lets go", () => {
  let mayLeave: () => boolean = () => false;
  const adapter = { id: "stubborn", label: "", priority: 200, canHandle: ({ id }: Asset) => id === "a" };
  registerDetailAdapter({ ...adapter, render() {}, canLeave: () => mayLeave() });
  openDetail("a");
  expect([openDetail("b"), closeRightPanel(), openId, isOpen()]).toEqual([false, false, "a", true]);
  expect(openDetail("a")).toBe(true);
  mayLeave = () => {
    throw new Error("broken");
  };
  expect([closeRightPanel(), openId, isOpen()]).toEqual([true, null, false]);
});

const local = (localName: string): AssetFileEntry => ({ name: localName, localName, downloaded: true });
const choices: [what: string, assetType: string, files: AssetFileEntry[], adapter: string][] = [
  ["a model without files", "3d_model", [], "3d-model"],
  ["a picture with a model beside it", "image", [local("a.png"), local("a.stl")], "3d-model"],
  ["a model inside an archive", "archive", [{ name: "a", archivePath: "x.zip::kit/a.stl" }], "3d-model"],
  ["a companion file of macOS", "other", [local("._a.stl")], "fallback"],
  ["a text", "other", [local("a.txt")], "media"],
  ["a file that isn't here yet", "other", [{ name: "a.png", url: "https://example.org/a.png" }], "fallback"],
  ["a product's picture", "product", [local("a.png")], "fallback"],
];
for (const [what, assetType, files, adapter] of choices) {
  test(`${what} is shown by the ${adapter} adapter`, () => {
    registerBuiltinDetailAdapters();
    expect(pickDetailAdapter({ id: "x", name: "", tags: [], assetType, files }, files)?.id).toBe(adapter);
  });
}

test("an asset opens with its model, not with the toolpath that was sliced from it", () => {
  models[0] = { ...models[0]!, assetType: "3d_model", files: [local("a.gcode"), local("a.stl")] };
  openDetail("a");
  expect(document.querySelector<HTMLElement>("#model-file-strip .active")?.dataset.mod3dKey).toBe("a.stl");
});
