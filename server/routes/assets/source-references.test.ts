import { mkdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { openAssetLibrary, serveToCaller } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { createSourceReferenceService } from "../../assets/sources/source-reference-service.ts";
import type { ModelRow } from "../../db/asset-record.ts";
import { fingerprintLocalBuffer } from "../../files/local-file-identity.ts";
import { registerSourceReferenceRoutes } from "./source-references.ts";

afterEach(() => void vi.useRealTimers());

async function startSources(headers?: Record<string, string>) {
  const library = openAssetLibrary();
  const folder = createTestFolder();
  const ask = await serveToCaller((app) => registerSourceReferenceRoutes(app, library), headers);
  return {
    ...library,
    folder,
    put: (name: string, content: string) => putFile(join(folder, name), content),
    check: async (id = "a") => (await ask(`POST /api/models/${id}/source-health/check`)).body,
    preview: (rootPath: string, id = "a") => ask(`POST /api/models/${id}/source-relink/preview`, { rootPath }),
    commit: (candidateId: string, { confirm = true as unknown, id = "a" } = {}) =>
      ask(`POST /api/models/${id}/source-relink/commit`, { candidateId, confirm }),
    stateOf: (id = "a") => library.db.prepare<[string], ModelRow>("SELECT * FROM models WHERE id = ?").get(id)!,
  };
}

const source = (relativePath: string, size?: number) => ({ name: relativePath, relativePath, size });
const dragon = { storageMode: "index", fileHash: fingerprintLocalBuffer("dragon") };

/** The asset expects a.stl with "dragon" in it and b.txt of two bytes. */
const verdicts = {
  healthy: { files: { "a.stl": "dragon", "b.txt": "hi" }, statuses: ["available", "available"] },
  missing: { files: { "a.stl": "dragon" }, statuses: ["available", "missing"] },
  "changed in size": { files: { "a.stl": "dragon", "b.txt": "long" }, statuses: ["available", "changed"] },
  "changed in content": { files: { "a.stl": "wizard", "b.txt": "hi" }, statuses: ["changed", "available"] },
};
for (const [verdict, { files, statuses }] of Object.entries(verdicts)) {
  test(`the sources of an asset are found to be ${verdict}`, async () => {
    const { db, folder, put, check, stateOf } = await startSources();
    addAsset(db, { id: "a", ...dragon, folder, files: [source("a.stl", 6), source("b.txt", 2)] });
    for (const [name, content] of Object.entries(files)) put(name, content);
    const [status] = verdict.split(" ");
    const report = await check();
    expect(report).toMatchObject({ modelId: "a", applicable: true, status, expectedFiles: 2 });
    expect(report.files.map((file: { status: string }) => file.status)).toEqual(statuses);
    expect(stateOf()).toMatchObject({ sync_state: status === "healthy" ? "ok" : status, version: 1 });
    expect(JSON.stringify(report)).not.toContain(folder);
  });
}

test("a verdict that needs no look at the files", async () => {
  const { db, folder, check, stateOf } = await startSources();
  addAsset(db, { id: "copied", files: [source("a.stl")] });
  addAsset(db, { id: "climbing", storageMode: "index", folder, files: [source("../a.stl")] });
  addAsset(db, { id: "moved", storageMode: "index", folder: join(folder, "gone"), files: [source("a.stl")] });
  expect(await check("copied")).toMatchObject({ applicable: false, status: "managed" });
  expect(await check("climbing")).toMatchObject({ status: "invalid_reference", expectedFiles: 0, files: [] });
  expect(await check("moved")).toMatchObject({ status: "missing", sourceLabel: "gone", expectedFiles: 1, files: [] });
  expect(stateOf("copied").sync_state).toBe("ok");
});

test("only a new verdict is told", async () => {
  const { db, folder, check, events } = await startSources();
  addAsset(db, { id: "a", ...dragon, folder, files: [source("a.stl")] });
  await check();
  await check();
  const payload = { id: "a", previous: "ok", status: "missing", sourceHealthContract: "plivora.source-health.v1" };
  expect(events).toEqual([["model.source_health_changed", payload]]);
  expect(db.prepare("SELECT action FROM audit_log").pluck().all()).toEqual(["SOURCE_HEALTH_CHANGED"]);
});

test("moved sources are found in a folder and confirmed", async () => {
  const { db, DIRS, folder, put, preview, commit, check, stateOf, events } = await startSources();
  const copy = { name: "copy.txt", localName: "copy.txt", downloaded: true };
  const files = [copy, source("parts/a.stl", 6), source("b.txt", 2)];
  addAsset(db, { id: "a", ...dragon, folder: join(folder, "old"), files });
  put("elsewhere/a.stl", "dragon");
  put("new/parts/a.stl", "dragon");
  put("new/b.txt", "hi");
  put("new/parts/A.STL", "wizard");

  const { body, headers } = await preview(folder);
  expect(headers.get("X-Plivora-Source-Relink")).toBe("plivora.source-relink.v1");
  expect(body).toMatchObject({ scannedFiles: 4, truncated: false, sourcePathsIncluded: false });
  expect(body.candidates).toMatchObject([
    { label: "new", primaryName: "a.stl", methods: ["hash", "size", "relative_path"], matchedFiles: 2, score: 160 },
    { label: "elsewhere", methods: ["hash", "size"], matchedFiles: 1, score: 120 },
  ]);
  expect(JSON.stringify(body)).not.toContain(folder);

  const [whole, partial] = body.candidates;
  expect((await commit(partial.candidateId)).body.code).toBe("SOURCE_RELINK_INCOMPLETE");
  expect((await commit(whole.candidateId, { confirm: "true" })).body.code).toBe("SOURCE_RELINK_CONFIRMATION_REQUIRED");
  expect((await commit(whole.candidateId)).body).toMatchObject({ status: "healthy", matchedFiles: 2 });
  expect(stateOf()).toMatchObject({ folder: join(folder, "new"), sync_state: "ok", version: 2 });
  expect(JSON.parse(stateOf().files!)).toEqual(files);
  const sidecar = readFileSync(join(DIRS.metadata, "a.json"), "utf8");
  expect(JSON.parse(sidecar).folder).toBe(join(folder, "new"));
  expect(await check()).toMatchObject({ status: "healthy" });
  expect(events.at(-1)).toMatchObject(["model.reanchored", { id: "a", method: whole.methods }]);
  expect((await commit(whole.candidateId)).body.code).toBe("SOURCE_RELINK_CANDIDATE_EXPIRED");
});

test("the members of a moved archive follow it", async () => {
  const { db, folder, put, preview, commit, stateOf } = await startSources();
  const member = (name: string) => ({ name, archivePath: `${join(folder, "old", "kit.zip")}::${name}`, size: 1 });
  addAsset(db, { id: "a", ...dragon, folder: join(folder, "old"), files: [member("x.stl"), member("y/z.stl")] });
  const moved = put("new/renamed.zip", "dragon");

  const [{ candidateId, ...candidate }] = (await preview(folder)).body.candidates;
  expect(candidate).toMatchObject({ matchedFiles: 1, expectedFiles: 1 });
  expect((await commit(candidateId)).status).toBe(200);
  expect(JSON.parse(stateOf().files!)).toMatchObject([
    { archivePath: `${moved}::x.stl`, relativePath: "renamed.zip" },
    { archivePath: `${moved}::y/z.stl`, relativePath: "renamed.zip" },
  ]);
});

test("sources that were indexed on Windows are found where they were moved to", async () => {
  const { db, folder, put, preview, commit, check, stateOf } = await startSources();
  const [mesh, archive] = ["parts\\a.stl", "C:\\kits\\more\\kit.zip::x.stl"];
  const files = [source(mesh, 6), { name: "x.stl", archivePath: archive, size: 1 }];
  addAsset(db, { id: "a", ...dragon, folder: "C:\\kits", files });
  put("new/parts/a.stl", "dragon");
  const zip = put("new/more/kit.zip", "archive");
  const [{ candidateId, ...candidate }] = (await preview(folder)).body.candidates;
  expect(candidate).toMatchObject({ label: "new", matchedFiles: 2, expectedFiles: 2 });
  expect((await commit(candidateId)).status).toBe(200);
  expect(JSON.parse(stateOf().files!)).toMatchObject([
    { relativePath: "parts/a.stl" },
    { archivePath: `${zip}::x.stl` },
  ]);
  expect(await check()).toMatchObject({ status: "healthy" });
});

test("members of other archives keep theirs, below the new folder", async () => {
  const { db, folder, put, preview, commit, stateOf } = await startSources();
  const member = (archive: string) => ({ name: "x", archivePath: `${join(folder, "old", archive)}::x`, size: 1 });
  const files = [member("kit.zip"), member("more/other.zip"), source("a.stl", 6)];
  addAsset(db, { id: "a", ...dragon, folder: join(folder, "old"), files });
  const [kit, other] = [put("new/kit.zip", "dragon"), put("new/more/other.zip", "others")];
  put("new/a.stl", "dragon");
  const { candidates } = (await preview(join(folder, "new"))).body;
  const { candidateId } = candidates.find(({ primaryName }: { primaryName: string }) => primaryName === "kit.zip");
  expect((await commit(candidateId)).status).toBe(200);
  expect(JSON.parse(stateOf().files!)).toMatchObject([
    { archivePath: `${kit}::x` },
    { archivePath: `${other}::x`, relativePath: join("more", "other.zip") },
    { relativePath: "a.stl" },
  ]);
});

test("a moved archive is found among many other files", async () => {
  const { db, folder, put, preview } = await startSources();
  const archivePath = `${join(folder, "old", "kit.zip")}::x.stl`;
  addAsset(db, { id: "a", ...dragon, folder: join(folder, "old"), files: [{ name: "x.stl", archivePath }] });
  for (let number = 0; number < 251; number++) put(`${number}.txt`, "x");
  put("new/kit.zip", "dragon");
  expect((await preview(folder)).body.candidates).toMatchObject([{ label: "new", primaryName: "kit.zip" }]);
});

test("without a known content, place and size must agree", async () => {
  const { db, folder, put, preview } = await startSources();
  addAsset(db, { id: "a", storageMode: "index", folder: join(folder, "old"), files: [source("x/a.stl", 6)] });
  put("new/x/a.stl", "dragon");
  put("other/x/a.stl", "longer");
  put("third/a.stl", "dragon");
  put("fourth/x/a.stl", "long dragon");
  const { body } = await preview(folder);
  expect(body.candidates).toMatchObject([
    { label: "new", methods: ["size", "relative_path"], score: 60 },
    { label: "other", score: 60 },
  ]);
});

test("what changed since the search isn't overwritten", async () => {
  const { db, folder, put, preview, commit, stateOf } = await startSources();
  addAsset(db, { id: "a", ...dragon, folder: join(folder, "old"), files: [source("a.stl", 6)] });
  addAsset(db, { id: "b", ...dragon, folder: join(folder, "old"), files: [source("a.stl", 6)] });
  const found = put("new/a.stl", "dragon");
  const findCandidate = async () => (await preview(join(folder, "new"))).body.candidates[0].candidateId;

  expect((await commit(await findCandidate(), { id: "b" })).body.code).toBe("SOURCE_RELINK_CANDIDATE_EXPIRED");
  const outdated = await findCandidate();
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 11 * 60_000 });
  expect((await commit(outdated)).body.code).toBe("SOURCE_RELINK_CANDIDATE_EXPIRED");

  const rewritten = await findCandidate();
  put("new/a.stl", "wizard");
  expect((await commit(rewritten)).body.code).toBe("SOURCE_RELINK_IDENTITY_CHANGED");
  rmSync(found);
  expect((await commit(rewritten)).body.code).toBe("SOURCE_RELINK_CANDIDATE_MISSING");
  expect(stateOf()).toMatchObject({ folder: join(folder, "old"), version: 1 });
});

test("files that an asset gets while its sources are looked at stay", async () => {
  const library = openAssetLibrary();
  const folder = createTestFolder();
  const service = createSourceReferenceService(library);
  putFile(join(folder, "new", "a.stl"), "dragon");
  addAsset(library.db, { id: "a", ...dragon, folder: join(folder, "old"), files: [source("a.stl", 6)] });
  const { candidates } = (await service.previewRelink("a", folder))!;

  const committing = service.commitRelink("a", candidates[0]!.candidateId);
  const files = JSON.stringify([source("a.stl", 6), { name: "b", localName: "b", downloaded: true }]);
  library.db.prepare("UPDATE models SET files = ?").run(files);
  await expect(committing).rejects.toMatchObject({ code: "SOURCE_RELINK_CANDIDATE_EXPIRED" });
  expect(library.db.prepare("SELECT files FROM models").pluck().get()).toBe(files);
});

test("a search that can't be made is refused", async () => {
  const { db, folder, put, preview, commit } = await startSources();
  addAsset(db, { id: "copied", files: [source("a.stl")] });
  addAsset(db, { id: "a", storageMode: "index", folder, files: [source("a.stl")] });
  addAsset(db, { id: "empty", storageMode: "index", folder });
  addAsset(db, { id: "trashed", storageMode: "index", folder, deleted: true });
  const refusals = [
    [await preview(folder, "copied"), 409, "SOURCE_RELINK_NOT_INDEXED"],
    [await preview(join(folder, "gone")), 404, "SOURCE_RELINK_FOLDER_MISSING"],
    [await preview(put("file", "")), 404, "SOURCE_RELINK_FOLDER_MISSING"],
    [await preview("."), 404, "SOURCE_RELINK_FOLDER_MISSING"],
    [await preview(folder, "empty"), 409, "SOURCE_RELINK_IDENTITY_MISSING"],
  ] as const;
  for (const [{ status, body }, expected, code] of refusals) {
    expect({ status, code: body.code }).toEqual({ status: expected, code });
  }
  for (const { status, body } of [await preview(folder, "trashed"), await commit("x", { id: "trashed" })]) {
    expect({ status, body }).toEqual({ status: 404, body: { error: "Asset not found." } });
  }
});

test("a plug-in may check sources, but not search the disk", async () => {
  const { db, folder, preview, commit, check } = await startSources({ "X-Actor-Type": "plugin", "X-Actor-Id": "p" });
  mkdirSync(join(folder, "x"));
  addAsset(db, { id: "a", ...dragon, folder, files: [source("x")] });
  expect(await check()).toMatchObject({ status: "missing" });
  expect((await preview(folder)).body).toEqual({ error: "Plugins cannot scan arbitrary local folders." });
  expect((await commit("x")).status).toBe(403);
});
