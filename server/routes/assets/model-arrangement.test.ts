import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { openAssetLibrary, serveToCaller } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { putFile, putOldFile } from "../../../testing/folders.ts";
import { purgeAssets } from "../../assets/trash/asset-purge.ts";
import { registerModelKitRoutes } from "./model-kits.ts";
import { registerModelOrderRoutes } from "./model-order.ts";
import { registerModelVersionRoutes } from "./model-versions.ts";

const files = [{ name: "a.stl", localName: "a.stl", downloaded: true }];

async function startArranging() {
  const library = openAssetLibrary();
  for (const id of ["a", "b", "c"]) addAsset(library.db, { id, files });
  const ask = await serveToCaller((app) => {
    registerModelKitRoutes(app, library);
    registerModelOrderRoutes(app, library);
    registerModelVersionRoutes(app, library);
  });
  return { ...library, ask };
}

test("assets are grouped into a kit, and leave it for another or when it is dissolved", async () => {
  const { ask, getModelById } = await startArranging();
  const first = await ask("POST /api/models/group", { ids: ["a", "b", "gone"], groupName: "Castle" });
  expect(first.body).toMatchObject({ ok: true, affected: 2 });
  const second = await ask("POST /api/models/group", { ids: ["b", "c"], groupName: "" });
  expect(getModelById("a")).toMatchObject({ groupId: first.body.groupId, groupName: "Castle", version: 1 });
  expect(getModelById("b")).toMatchObject({ groupId: second.body.groupId, groupName: "套件" });
  expect((await ask(`DELETE /api/models/group/${second.body.groupId}`)).body).toEqual({ ok: true, affected: 2 });
  expect(getModelById("b")).toMatchObject({ groupId: null, groupName: null });
  expect((await ask("POST /api/models/group", { ids: [] })).status).toBe(400);
});

test("assets are put into the order in which they are sent, all or none", async () => {
  const { db, ask } = await startArranging();
  const order = () => db.prepare("SELECT id FROM models ORDER BY sortOrder").pluck().all();
  expect((await ask("PATCH /api/models/reorder", { ids: ["c", "a", "b"] })).body).toEqual({ success: true });
  expect(order()).toEqual(["c", "a", "b"]);
  expect((await ask("PATCH /api/models/reorder", { ids: ["b", "c", "a", true] })).status).toBe(500);
  expect(order()).toEqual(["c", "a", "b"]);
  expect((await ask("PATCH /api/models/reorder")).status).toBe(400);
});

test("named copies of a file list are kept, also in the sidecar", async () => {
  const { db, ask, DIRS } = await startArranging();
  const first = await ask("POST /api/models/versions/a", { notes: "before the split" });
  expect(first.body).toMatchObject({ ok: true, version: { name: "v1", notes: "before the split", files } });
  db.prepare("UPDATE models SET files = '[]' WHERE id = 'a'").run();
  await ask("POST /api/models/versions/a");
  const { versions } = (await ask("GET /api/models/versions/a")).body;
  expect(versions).toMatchObject([
    { name: "v1", files },
    { name: "v2", files: [] },
  ]);
  expect(JSON.parse(readFileSync(join(DIRS.metadata, "a.json"), "utf8")).versions).toEqual(versions);
  expect((await ask("POST /api/models/versions/gone")).status).toBe(404);
});

test("a saved version keeps its content when another program saves over the file, and goes with the asset", async () => {
  const { db, ask, DIRS, getModelById } = await startArranging();
  for (const folder of ["kit", null]) {
    const id = folder ?? "loose";
    const files = [{ name: "part.stl", localName: `${id}.stl`, downloaded: true }];
    addAsset(db, { id, folder, files });
    const path = putOldFile(join(DIRS.downloads, folder ?? "", `${id}.stl`), "first print");
    const rows = () => db.prepare("SELECT count(*) FROM model_files WHERE modelId = ?").pluck().get(id);
    const before = rows();
    const { version } = (await ask(`POST /api/models/versions/${id}`, { versionName: "First print" })).body;
    writeFileSync(path, "thicker walls");
    const kept = join(DIRS.downloads, folder ?? "", "versions", `${version.id.slice(0, 8)}_First_print`, `${id}.stl`);
    expect(readFileSync(kept, "utf8")).toBe("first print");
    expect([getModelById(id)!.files, rows()]).toEqual([files, before]);
    db.prepare("UPDATE models SET deleted = 1 WHERE id = ?").run(id);
    await purgeAssets({ db, DIRS, deleteMetadata: () => {} }, [id]);
    expect(existsSync(dirname(kept))).toBe(false);
  }
});

test("a saved version waits for a file that another program is writing", async () => {
  const { db, ask, DIRS } = await startArranging();
  addAsset(db, { id: "busy", files: [{ name: "a.gcode", localName: "a.gcode", downloaded: true }] });
  const path = putFile(join(DIRS.downloads, "a.gcode"), "first half, ");
  const now = vi.spyOn(Date, "now").mockReturnValue(statSync(path).mtimeMs); // it doesn't go on by itself
  onTestFinished(() => now.mockRestore());
  const saving = ask("POST /api/models/versions/busy");
  setTimeout(() => {
    appendFileSync(path, "second half");
    now.mockReturnValue(statSync(path).mtimeMs + 60_000);
  }, 100);
  expect((await saving).status).toBe(200);
  const versions = join(DIRS.downloads, "versions");
  expect(readFileSync(join(versions, readdirSync(versions)[0]!, "a.gcode"), "utf8")).toBe("first half, second half");
});

test("versions that are saved at the same time all stay, and one that fails leaves nothing", async () => {
  const { db, ask, DIRS } = await startArranging();
  addAsset(db, { id: "busy", folder: "kit", files: [{ name: "a.stl", localName: "a.stl", downloaded: true }] });
  const path = putOldFile(join(DIRS.downloads, "kit", "a.stl"));
  const names = ["../../v1..", "v3", "很长".repeat(500)];
  await Promise.all(names.map((versionName) => ask("POST /api/models/versions/busy", { versionName })));
  const listNames = async () =>
    (await ask("GET /api/models/versions/busy")).body.versions.map(({ name }: { name: string }) => name).sort();
  expect(await listNames()).toEqual(names);
  const kept = join(DIRS.downloads, "kit", "versions");
  const folders = readdirSync(kept);
  expect(folders.map((folder) => readdirSync(join(kept, folder)))).toEqual([["a.stl"], ["a.stl"], ["a.stl"]]);

  rmSync(path);
  mkdirSync(path); // can't be read as a file
  expect((await ask("POST /api/models/versions/busy")).status).toBe(500);
  expect([await listNames(), readdirSync(kept)]).toEqual([names, folders]);
});
