/*
 * Exercises the 3MF routes over HTTP, against a test library with its own database and downloads
 * folder. Each test starts a library and a server through serveLibrary, lays packages on the disk
 * with put, and then asks with get or split. packageOf builds packages of one known tetrahedron,
 * so that the positions, counts and file sizes expected here can be worked out by hand.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { openAssetLibrary } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { png, threeMf, zip } from "../../../testing/samples.ts";
import { serveRoutes } from "../../../testing/served-app.ts";
import type { MeshPartsPayload } from "../../formats/mesh-parts.ts";
import { parseSTLFile } from "../../formats/stl-geometry.ts";
import { registerThreeMfRoutes } from "./threemf.ts";

async function serveLibrary() {
  const library = openAssetLibrary();
  const address = await serveRoutes((app) => registerThreeMfRoutes(app, library));
  return {
    ...library,
    put: (name: string, content: string | Uint8Array) => putFile(join(library.DIRS.downloads, name), content),
    get: (route: string, query: Record<string, string>) =>
      fetch(`${address}/api/${route}?${new URLSearchParams(query)}`),
    // Merges the status into the answer's JSON, so that one comparison covers both.
    split: async (id: string, body: object) => {
      const headers = { "Content-Type": "application/json" };
      const request = { method: "POST", headers, body: JSON.stringify(body) };
      const answer = await fetch(`${address}/api/models/${id}/split-3mf`, request);
      return { status: answer.status, ...((await answer.json()) as object) };
    },
  };
}

/** A package whose build places its one mesh several times. */
function packageOf(...names: string[]): Buffer {
  // A tetrahedron with one corner at the origin and edges of 4 along the axes: four triangles, and
  // a bounding box of 4 by 4 by 4.
  const mesh = `<mesh><vertices><vertex x="0" y="0" z="0"/><vertex x="4" y="0" z="0"/><vertex x="0" y="4" z="0"/>
    <vertex x="0" y="0" z="4"/></vertices><triangles><triangle v1="0" v2="2" v3="1"/><triangle v1="0" v2="1" v3="3"/>
    <triangle v1="0" v2="3" v3="2"/><triangle v1="1" v2="2" v3="3"/></triangles></mesh>`;
  const objects = names.map((name, id) => `<object id="${id}" name="${name}">${mesh}</object>`);
  // The last three numbers of a transform shift the object: the first lands at x = 0, the second
  // at x = 50, and all at y = 7 and z = 7.
  const items = names.map((_, id) => `<item objectid="${id}" transform="1 0 0 0 1 0 0 0 1 ${id * 50} 7 7"/>`);
  return zip({ "3D/3dmodel.model": `<model>${objects.join("")}<build>${items.join("")}</build></model>` });
}

test("a 3MF file answers its parts, from the disk and from within an archive", async () => {
  const { get, put } = await serveLibrary();
  put("a/part.3MF", packageOf("Cube"));
  const archive = put("pack.zip", zip({ "in/part.3mf": packageOf("Cube") }));
  for (const path of ["a/part.3MF", `${archive}::in/part.3mf`]) {
    const answer = await get("3mf-parts", { path });
    const { parts } = (await answer.json()) as MeshPartsPayload;
    expect(parts).toEqual([{ name: "Cube", pos: expect.any(String), idx: expect.any(String) }]);
    // Byte 4 starts the second float, the y of the first corner: 0 in the mesh, 7 once the build's
    // shift is applied. In the indexes below, byte 4 starts the second one of the first triangle,
    // v2 = 2.
    expect(Buffer.from(parts[0]!.pos, "base64").readFloatLE(4)).toBe(7);
    expect(Buffer.from(parts[0]!.idx, "base64").readUInt32LE(4)).toBe(2);
    expect(answer.headers.get("server-timing")).toMatch(/^qz_cache_miss,qz_wait;dur=\d+\.\d{3},.*,qz_json;dur=/);
  }
});

test("a 3MF file is converted into one STL file with everything at its place", async () => {
  const { get, put } = await serveLibrary();
  const archive = put("pack.zip", zip({ "part.3mf": packageOf("a", "b") }));
  const answer = await get("3mf-stl", { path: `${archive}::part.3mf` });
  expect(answer.headers.get("content-type")).toBe("application/octet-stream");
  const stl = putFile(join(createTestFolder(), "a.stl"), new Uint8Array(await answer.arrayBuffer()));
  // Two meshes of four triangles make 8. Along x they reach from 0 to 50 + 4 = 54, while the
  // shared shift by 7 leaves the extent of 4 along y and z.
  expect(parseSTLFile(stl)).toMatchObject({ triangles: 8, dimensions: { x: 54, y: 4, z: 4 }, health: { issues: [] } });
});

test("what can't be shown is refused with its reason", async () => {
  const { get, put, DATA_DIR } = await serveLibrary();
  put("a.stl", "solid");
  put("broken.3mf", "PK");
  put("no-model.3mf", zip({ "a.txt": "a" }));
  put("no-mesh.3mf", zip({ "3D/3dmodel.model": "<model/>" }));
  const archive = put("pack.zip", zip({ "a.txt": "a" }));
  // This archive holds a 3MF file, but lies outside of the library's folders, so its place alone
  // is the reason for the 403.
  const foreign = putFile(join(createTestFolder(), "foreign.zip"), zip({ "a.3mf": threeMf() }));
  // The same broken file answers 500 for its parts, where codes without a status of their own end
  // up, and 400 for its STL file, where convert rewords whatever isn't a Failure. The last row
  // sends a path, too, but 3mf-thumb looks for file and misses it.
  const refusals = [
    ["3mf-parts", "../a.3mf", 400, "Invalid path"],
    ["3mf-parts", "gone.3mf", 404, "Not found"],
    ["3mf-parts", "a.stl", 400, "Not a 3MF file"],
    ["3mf-parts", `${foreign}::a.3mf`, 403, "Access denied"],
    ["3mf-parts", `${DATA_DIR}/gone.zip::a.3mf`, 404, "ZIP not found"],
    ["3mf-parts", `${archive}::a.3mf.zip`, 400, "Entry is not a 3MF file"],
    ["3mf-parts", `${archive}::gone.3mf`, 404, "THREEMF_ENTRY_MISSING"],
    ["3mf-parts", "broken.3mf", 500, "THREEMF_PARSE_FAILED"],
    ["3mf-stl", `${archive}::gone.3mf`, 404, "Entry not found in ZIP"],
    ["3mf-stl", "broken.3mf", 400, "Failed to parse 3MF file"],
    ["3mf-stl", "no-model.3mf", 422, "No 3dmodel.model found in archive"],
    ["3mf-stl", "no-mesh.3mf", 422, "No mesh data found"],
    ["3mf-thumb", "", 400, "file required"],
  ] as const;
  for (const [route, path, status, error] of refusals) {
    const answer = await get(route, { path });
    expect({ path, status: answer.status, ...((await answer.json()) as object) }).toMatchObject({
      path,
      status,
      error,
    });
  }
});

test("the thumbnail is the best that a slicer left, else the one that the package names", async () => {
  const { get, put } = await serveLibrary();
  const [small, large] = [png(2, 2), png(3, 3)];
  // Both pictures are in the package, and the plate's must win; their sizes differ so that the
  // bytes tell which one came.
  put("a/sliced.3mf", threeMf({ members: { "Thumbnails/thumbnail.png": small, "Metadata/plate_1.png": large } }));
  const relations = `<Relationships><Relationship Target="/m.png" Type="http://x/metadata/Thumbnail"/></Relationships>`;
  put("named.3mf", zip({ "_rels/.rels": relations, "m.png": small }));
  put("plain.3mf", threeMf());

  const thumbnail = await get("3mf-thumb", { folder: "a", file: "sliced.3mf" });
  expect(thumbnail.headers.get("cache-control")).toBe("public, max-age=86400");
  expect(Buffer.from(await thumbnail.arrayBuffer())).toEqual(large);
  expect(Buffer.from(await (await get("3mf-thumb", { file: "named.3mf" })).arrayBuffer())).toEqual(small);
  for (const file of ["plain.3mf", "gone.3mf"]) expect((await get("3mf-thumb", { file })).status).toBe(404);
});

test("the parts of an asset's 3MF file join the asset as STL files around the origin", async () => {
  const { put, split, db, DIRS, getModelById } = await serveLibrary();
  put("box/a.3mf", packageOf("齿 轮 A", "b"));
  addAsset(db, { id: "a", folder: "box", files: [{ name: "a.3mf", localName: "a.3mf", downloaded: true }] });

  // Indexes start at 0, so 2 is the first one beyond two parts.
  expect(await split("a", { partIndex: 2 })).toEqual({ status: 400, error: "partIndex 越界（该 3MF 共 2 个零件）" });
  expect(await split("a", { partIndex: "1" })).toMatchObject({ status: 400 });
  // The size is 84 bytes of header and count plus 4 triangles of 50 bytes: 284. The five
  // underscores are one behind the UUID and one for each of the four characters before the A, two
  // of which are spaces.
  expect(await split("a", { partIndex: 0, relPath: "box/a.3mf" })).toMatchObject({
    status: 200,
    success: true,
    count: 1,
    files: [{ name: "齿 轮 A.stl", localName: expect.stringMatching(/^[\da-f-]{36}_{5}A\.stl$/), size: 284 }],
  });
  expect(await split("a", {})).toMatchObject({ count: 2 });
  // Whoever undoes the asset's import sees by these that it was worked on.
  const work = db.prepare("SELECT resourceId FROM audit_log WHERE action = 'WORKED_ON'").pluck();
  expect(work.all()).toEqual(["a", "a"]);

  const { files, version } = getModelById("a")!;
  // The package itself, one file from the first split and two from the second.
  expect(files).toHaveLength(4);
  expect(version).toBeGreaterThan(1);
  const stored = files.slice(1).map(({ localName }) => localName!);
  expect(readdirSync(join(DIRS.downloads, "box")).sort()).toEqual(["a.3mf", ...stored].sort());
  const rows = db.prepare("SELECT localName FROM model_files WHERE name LIKE '%.stl' ORDER BY rowid").pluck().all();
  expect(rows).toEqual(stored.map((name) => join("box", name)));
  const stl = readFileSync(join(DIRS.downloads, "box", stored[2]!));
  // A binary STL file has 84 bytes before its first triangle, which begins with a normal of 12
  // bytes; then come x, y and z of its first corner. That corner is at 0 in the mesh, and centring
  // a box of 4 moves it to -2, wherever the build placed the part.
  const firstCorner = [0, 4, 8].map((axis) => stl.readFloatLE(84 + 12 + axis));
  expect(firstCorner).toEqual([-2, -2, -2]);
});

test("splitting refuses what isn't there and leaves the asset as it was", async () => {
  const { put, split, db, getModelById } = await serveLibrary();
  const entry = { name: "a.3mf", localName: "a.3mf", downloaded: true };
  addAsset(db, { id: "gone", files: [entry] });
  addAsset(db, { id: "other", files: [{ ...entry, name: "a.stl", localName: "a.stl" }] });
  expect(await split("nobody", {})).toEqual({ status: 404, error: "Model not found" });
  expect(await split("other", {})).toEqual({ status: 400, error: "没有找到 3MF 文件" });
  expect(await split("gone", { relPath: "b.3mf" })).toEqual({ status: 400, error: "没有找到 3MF 文件" });
  // Must come before the file is put there below: the entry is in the database, but nothing lies
  // on the disk yet.
  expect(await split("gone", {})).toEqual({ status: 404, error: "3MF 文件物理路径不存在" });
  put("a.3mf", zip({ "3D/3dmodel.model": "<model/>" }));
  expect(await split("gone", {})).toEqual({ status: 500, error: "No parts found in 3MF file" });
  expect(getModelById("gone")!.files).toEqual([entry]);
});
