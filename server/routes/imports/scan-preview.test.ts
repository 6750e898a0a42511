import { symlinkSync } from "node:fs";
import { basename, dirname, join, win32 } from "node:path";
import { expect, test } from "vitest";
import { ALL_NEW_CONTENT } from "../../../common/import-questions.ts";
import { createLibraryFolder, createTestFolder, putFile } from "../../../testing/folders.ts";
import { openTestLibrary } from "../../../testing/library.ts";
import { binaryStl } from "../../../testing/samples.ts";
import { serveRoutes } from "../../../testing/served-app.ts";
import { fingerprintLocalBuffer } from "../../files/local-file-identity.ts";
import { validateFolderPath } from "../../imports/folder/folder-guard.ts";
import type { FolderScanPreview } from "../../imports/folder/folder-scan-preview.ts";
import { registerScanPreviewRoute } from "./scan-preview.ts";

async function startPreviews() {
  const db = openTestLibrary();
  const { dirs: DIRS } = createLibraryFolder();
  const folder = createTestFolder();
  const address = await serveRoutes((app) =>
    registerScanPreviewRoute(app, { db, DIRS, localOnly: (_req, _res, next) => next() }),
  );
  return {
    db,
    folder,
    put: (name: string, content?: string | Uint8Array) => putFile(join(folder, name), content),
    preview,
  };

  async function preview(request: object = {}) {
    const body = JSON.stringify({ folderPath: folder, ...request });
    const headers = { "Content-Type": "application/json" };
    const response = await fetch(`${address}/api/scan-preview`, { method: "POST", body, headers });
    return { status: response.status, body: (await response.json()) as FolderScanPreview };
  }
}

test("a preview tells of each unit what the import would do, and changes nothing", async () => {
  const { db, folder, put, preview } = await startPreviews();
  db.exec("INSERT INTO models (id, name) VALUES ('old', 'Castle')");
  put("a.stl", binaryStl());
  put("b.stl", binaryStl());
  put("lonely.obj", "mtllib gone.mtl");
  put("Castle/a.stl", "castle");
  put("Castle/b.stl", "more");
  put("notes.unknown");
  symlinkSync(folder, join(folder, "circle"));
  const changes = db.prepare("SELECT total_changes()").pluck();
  const before = changes.get();
  const { status, body } = await preview({ groupingStrategy: "other" });
  expect(status).toBe(200);
  expect(changes.get()).toBe(before);
  expect(body).toMatchObject({
    grouping: { strategy: "auto", executableUnits: 4, rootFileUnits: 3, projectFolderUnits: 1 },
    targetCollection: { id: null, name: basename(folder), willCreate: true },
    ...{ total: 4, duplicates: 1, reused: 1, review: 2, new: 1, ignored: 2, unrecognized: 1, receiptTotal: 6 },
    files: [
      { name: "a", decision: "create", reason: null, size: 284, isDuplicate: false },
      { name: "b", decision: "reused", reason: "content_match", existingId: "preview-1", isDuplicate: true },
      { name: "lonely", decision: "review", reason: "package_requires_review", userDecision: null },
      { name: "Castle", decision: "review", reason: "same_name_different_content", fileCount: 2, existingId: "old" },
    ],
    ignoredItems: [
      { name: "notes.unknown", reason: "unsupported_extension", size: 7 },
      { name: "circle", reason: "symbolic_link_not_followed" },
    ],
  });
  const { items, storage } = body.preflight;
  expect(items.map(({ itemId }) => itemId)).toEqual([
    ...["folder-scan:unit:1", "folder-scan:unit:2", "folder-scan:unit:3", "folder-scan:unit:4"],
    ...["folder-scan:ignored:5", "folder-scan:ignored:6"],
  ]);
  expect(storage.requiredBytes).toBe(284 + 15 + 10);

  const { decisionKey } = body.files[3]!;
  const chosen = await preview({ duplicateDecisions: { [decisionKey]: "keep_both" } });
  expect(chosen.body.files[3]).toMatchObject({
    decision: "create",
    reason: "user_keep_both",
    originalDecision: "review",
    userDecision: "keep_both",
  });
});

test("of more items than it lists, a preview lists those that the user has to look at, or has answered", async () => {
  const { db, put, preview } = await startPreviews();
  db.exec("INSERT INTO models (id, name) VALUES ('old', 'Castle')");
  for (let size = 1; size <= 200; size++) put(`part ${size}.stl`, "x".repeat(size));
  put("Castle/a.stl", "castle");
  put("Lonely/lonely.obj", "mtllib gone.mtl");
  const namesOfProjects = ({ files }: FolderScanPreview) =>
    files.flatMap(({ name }) => (name.startsWith("part") ? [] : [name])).sort();
  const { body } = await preview();
  expect([body.files.length, namesOfProjects(body)]).toEqual([200, ["Castle", "Lonely"]]);
  const answered = await preview({ duplicateDecisions: { [ALL_NEW_CONTENT]: "keep_both" } });
  expect([answered.body.review, namesOfProjects(answered.body)]).toEqual([1, ["Castle", "Lonely"]]);
});

test("an incremental preview passes over the projects of the library", async () => {
  const { db, folder, put, preview } = await startPreviews();
  const fileHash = fingerprintLocalBuffer("content");
  const home = dirname(put("Dragon/a.stl"));
  db.prepare(`
    INSERT INTO models (id, name, fileHash, folder, storageMode, files) VALUES ('old', 'Dragon', ?, ?, 'index', ?)
  `).run(fileHash, home, JSON.stringify([{ name: "a.stl", size: 7 }]));
  db.prepare("INSERT INTO collections (id, name) VALUES ('c', ?)").run(basename(folder));
  expect((await preview({ mode: "incremental", storageMode: "index" })).body).toMatchObject({
    grouping: { projectFolderUnits: 0 },
    targetCollection: { id: "c", willCreate: false },
    total: 0,
    ignoredItems: [{ name: "Dragon", reason: "incremental_existing_folder", size: 0, existingId: "old" }],
  });
  expect((await preview({ mode: "incremental" })).body).toMatchObject({ new: 1, ignored: 0 }); // the disk may go
});

test("an empty folder, and a file in its place, preview as one ignored item", async () => {
  const { put, preview } = await startPreviews();
  const item = { decision: "ignored", reason: "empty_folder" };
  expect((await preview()).body).toMatchObject({ total: 0, ignored: 1, receiptTotal: 1, ignoredItems: [item] });
  expect((await preview({ folderPath: put("a.stl") })).body).toMatchObject({
    ignoredItems: [{ ...item, name: "a.stl" }],
    preflight: { items: [{ itemId: "folder-scan:ignored:1" }] },
  });
});

test("what can't be previewed is refused with the reason", async () => {
  const { folder, preview } = await startPreviews();
  const refusals: [request: object, body: object][] = [
    [{ folderPath: 5 }, { error: "folderPath required" }],
    [{ folderPath: "/etc/../etc" }, { error: "Access to system directories is not allowed" }],
    [{ collectionId: "gone" }, { error: "Target collection not found.", code: "COLLECTION_NOT_FOUND" }],
    [{ folderPath: join(folder, "gone") }, { error: "目录不存在" }],
  ];
  for (const [request, body] of refusals) expect(await preview(request)).toEqual({ status: 400, body });
});

const windowsFolders: [folder: string, refusal: string | null][] = [
  ["C:\\Windows\\Temp", "Access to system directories is not allowed"],
  ["c:/program files/x", "Access to system directories is not allowed"],
  ["C:\\Windows\\..\\Users\\me", "Access to system directories is not allowed"],
  ["C:\\Windowsill", null],
  ["C:\\", "Scanning a drive root is not allowed"],
  ["models", "folderPath must be absolute"],
  ["D:\\models", null],
];
for (const [folder, refusal] of windowsFolders) {
  test(`on Windows, ${folder} ${refusal ? "is refused" : "may be imported"}`, () => {
    expect(validateFolderPath(folder, win32)).toBe(refusal);
  });
}
