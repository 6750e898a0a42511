/*
 * These tests serve the preview routes over HTTP and ask them about files written into the
 * downloads folder of a library opened for the test. Mesh answers carry base64 buffers, positions
 * as 32-bit floats with three to a vertex and indices as 32-bit integers with three to a triangle,
 * which the tests decode to check shape, place and winding. Other tests cover drawings, archive
 * listings and tables of refusals that pair a path with its status and message. The last one drops
 * requests midway to see how a shared conversion fares.
 */
import { readFileSync, utimesSync } from "node:fs";
import { createRequire } from "node:module";
import { join } from "node:path";
import { expect, test } from "vitest";
import { openAssetLibrary } from "../../../testing/asset-library.ts";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { processorSeconds } from "../../../testing/processor-time.ts";
import { zip } from "../../../testing/samples.ts";
import { serveRoutes } from "../../../testing/served-app.ts";
import type { MeshPart, MeshPartsPayload } from "../../formats/mesh-parts.ts";
import { registerCadConvertRoutes } from "./cad-convert.ts";

/**
 * Routes are registered anew on every call, so conversion results kept by one test's server can't
 * answer for another's.
 */
async function serveLibrary() {
  const library = openAssetLibrary();
  const address = await serveRoutes((app) => registerCadConvertRoutes(app, library));
  const ask = (route: string, path: string, signal?: AbortSignal) =>
    fetch(`${address}/api/${route}?${new URLSearchParams({ path })}`, { signal });
  return {
    ...library,
    ask,
    /** Answers how to stop waiting. */
    askToLeave(route: string, path: string) {
      const leaving = new AbortController();
      // Aborting makes the fetch reject. The empty catch turns that into an ordinary end, else
      // awaiting it below would fail the test.
      const asked = ask(route, path, leaving.signal).catch(() => {});
      return async () => {
        leaving.abort();
        // Settles when the client's side is over; the server hears of the closed connection on its
        // own time.
        await asked;
      };
    },
    askForMeshes: async (route: "amf-mesh" | "cad-mesh", path: string) =>
      (await (await ask(route, path)).json()) as MeshPartsPayload & { health?: object },
    put: (name: string, content: string | Uint8Array) => putFile(join(library.DIRS.downloads, name), content),
  };
}

const solid = (name: string) => readFileSync(new URL(`../../../testing/solids/${name}`, import.meta.url));

/** Positive when the triangles show their outer sides. */
function volumeOf({ pos, idx }: MeshPart): number {
  const positions = Buffer.from(pos, "base64");
  const indices = Buffer.from(idx, "base64");
  // Takes a place in the index list, not a vertex number. Indices are 4 bytes wide and vertices
  // 12, so an index value of 2 leads to byte 24 for x, 28 for y and 32 for z.
  const corner = (at: number) => {
    const vertex = indices.readUInt32LE(at * 4) * 12;
    return [0, 4, 8].map((axis) => positions.readFloatLE(vertex + axis)) as [number, number, number];
  };
  let volume = 0;
  for (let at = 0; at < indices.length / 4; at += 3) {
    const [[ax, ay, az], [bx, by, bz], [cx, cy, cz]] = [corner(at), corner(at + 1), corner(at + 2)];
    // A sixth of a · (b × c) is the signed volume between the origin and one triangle. Over a
    // closed mesh the parts outside cancel out, wherever the mesh lies. Corners (1,0,0), (0,1,0),
    // (0,0,1) give +1/6, and swapping two of them gives -1/6.
    volume += (ax * (by * cz - bz * cy) + ay * (bz * cx - bx * cz) + az * (bx * cy - by * cx)) / 6;
  }
  return volume;
}

test("solids become meshes, with a word about their health", async () => {
  const { askForMeshes, put } = await serveLibrary();
  put("a.STP", solid("triangle.step"));
  put("a.igs", solid("triangle.iges"));
  // Since toEqual compares the whole answer, this also demands that there is exactly one part and
  // no further field.
  const face = { parts: [{ name: "part_1", pos: expect.any(String), idx: expect.any(String) }] };
  for (const path of ["a.STP", "a.igs"]) {
    expect(await askForMeshes("cad-mesh", path)).toEqual({ ...face, health: { valid: true, issues: [] } });
  }

  // With an empty document description, the shapes are found by their entries alone, and
  // "shapes/Body.brp" lends its base name to the parts. The loose face gets no part of its own.
  put("a.FCStd", zip({ "Document.xml": "", "shapes/Body.brp": solid("two-solids-and-a-face.brep") }));
  const { parts, health } = await askForMeshes("cad-mesh", "a.FCStd");
  expect(health).toEqual({ valid: true, issues: [], repairable: true });
  expect(parts.map(({ name }) => name)).toEqual(["Body_part_1", "Body_part_2"]);
  // Inward-facing triangles would yield the same number with a minus sign, so this checks the
  // winding along with the size.
  for (const part of parts) expect(volumeOf(part)).toBeCloseTo(1000 / 6);
  // Compares x of the first vertex in both parts. Were the solids' placements dropped, the two
  // would coincide and the difference would be 0.
  const [first, second] = parts.map(({ pos }) => Buffer.from(pos, "base64").readFloatLE(0));
  expect(second! - first!).toBe(20);

  // The second solid isn't closed: only its shell is there.
  const withShell = solid("two-solids-and-a-face.brep").toString().replace("+12 0 +12 1", "+12 0 +13 1");
  // Here the entry lies at the top of the archive instead of in "shapes/", and the names must
  // still come out the same.
  put("shell.fcstd", zip({ "Body.brp": withShell }));
  expect((await askForMeshes("cad-mesh", "shell.fcstd")).parts).toEqual(parts);

  put("open.fcstd", zip({ "Pad.BREP": solid("open-solid.brep") }));
  // A solid with faults is still answered with its mesh; the health report carries the bad news,
  // not the status.
  expect(await askForMeshes("cad-mesh", "open.fcstd")).toMatchObject({
    parts: [{ name: "Pad_part_1" }],
    health: { valid: false, issues: [expect.stringContaining("BRepCheck_Analyzer")] },
  });
});

test("a FreeCAD document shows its objects, and not the steps of their making", async () => {
  const { askForMeshes, put } = await serveLibrary();
  // Of these, Body and Box are expected to show. Pad is left out because Body's group links to it,
  // Hidden because its view provider says it is invisible.
  const objects = ["Body", "Pad", "Hidden", "Box"];
  const property = (name: string, value: string) => `<Property name="${name}" type="App::Any">${value}</Property>`;
  const describe = (name: string) => {
    const group = name === "Body" ? property("Group", '<LinkList count="1"><Link value="Pad"/></LinkList>') : "";
    // Step.brp is mentioned under AddSubShape and not under Shape, so it counts as a step of the
    // making.
    const shapes = property("Shape", `<Part file="${name}.brp"/>`) + property("AddSubShape", '<Part file="Step.brp"/>');
    return `<Object name="${name}"><Properties>${group}${shapes}</Properties></Object>`;
  };
  // An object occurs twice in such a document: first declared with its type, then described with
  // its properties. Body's two elements have to be matched by name.
  const tree = `<Objects><Object type="PartDesign::Body" name="Body" /></Objects>${objects.map(describe).join("")}`;
  const view = `<ViewProvider name="Hidden">${property("Visibility", '<Bool value="false"/>')}</ViewProvider>`;
  // The same solid stands behind every entry, so the names alone tell which ones were chosen.
  const shapes = Object.fromEntries([...objects, "Step"].map((name) => [`${name}.brp`, solid("open-solid.brep")]));
  const partsOf = async (files: Parameters<typeof zip>[0]) => {
    // The number of entries serves as file name: the first call writes 8.fcstd and the second
    // 6.fcstd, so the second can't be given the first one's kept result.
    const path = `${Object.keys(files).length}.fcstd`;
    put(path, zip(files));
    // Cuts "Body_part_1" down to "Body".
    return (await askForMeshes("cad-mesh", path)).parts.map(({ name }) => name.split("_")[0]);
  };
  // The empty Null.brp belongs to no object in the tree and must not spoil the rest.
  expect(await partsOf({ "Document.xml": tree, "GuiDocument.xml": view, ...shapes, "Null.brp": "" })).toEqual([
    "Body",
    "Box",
  ]);
  // When the description can't be parsed there is nothing to choose by, so all shapes appear, Step
  // included.
  expect(await partsOf({ "Document.xml": "<Objects", ...shapes })).toEqual([...objects, "Step"]);
});

test("solids that can't be read are refused, and the next ones are shown as ever", async () => {
  const { ask, askForMeshes, put } = await serveLibrary();
  put("before.step", solid("triangle.step"));
  // Kept as the measure for the end of the test: the same solid must give the same mesh after all
  // the failures.
  const mesh = await askForMeshes("cad-mesh", "before.step");
  put("junk.step", "junk");
  // The file now announces two billion shapes while holding a handful. Where that is noticed may
  // differ, so the refusal below accepts either message.
  put(
    "damaged.fcstd",
    zip({
      "a.brp": solid("open-solid.brep")
        .toString()
        .replace(/TShapes \d+/, "TShapes 2000000000"),
    }),
  );
  // A readable document without shapes is answered with 422, unlike the unreadable files, which
  // get 500.
  put("no-shape.fcstd", zip({ "Document.xml": "" }));
  const refusals = [
    ["junk.step", 500, "STEP file could not be read (status 3)"],
    ["damaged.fcstd", 500, expect.stringMatching(/^BRep file could not be read|damaged or too large/)],
    ["no-shape.fcstd", 422, "No parts found"],
  ] as const;
  for (const [path, status, error] of refusals) {
    const answer = await ask("cad-mesh", path);
    expect([path, answer.status, await answer.json()]).toEqual([path, status, { error }]);
  }
  // Each upsets the reader's memory. It takes seconds to start, and would need more than a minute to do so for each.
  const upsetting = solid("triangle.step").toString().replaceAll("PLANE", "LINE");
  const work = await processorSeconds(async () => {
    for (let number = 0; number < 40; number++) {
      // A new name for each round keeps the files apart, so an earlier result for the same path
      // can't stand in for a conversion.
      put(`${number}.step`, upsetting);
      expect((await ask("cad-mesh", `${number}.step`)).status).toBe(500);
    }
  });
  // Forty files in under 30 seconds leaves less than 0.75 seconds for each, too little for a start
  // of several seconds every time.
  expect(work).toBeLessThan(30);
  put("after.step", solid("triangle.step"));
  expect(await askForMeshes("cad-mesh", "after.step")).toEqual(mesh);
});

test("what is larger than a metre is drawn less finely", async () => {
  const { askForMeshes, put } = await serveLibrary();
  put("a.fcstd", zip({ "a.brp": solid("sphere-of-ten-metres.brep") }));
  const [sphere] = (await askForMeshes("cad-mesh", "a.fcstd")).parts;
  // The expected radius is 5000, as the unit is the millimetre. Flat triangles cut a little off a
  // sphere; the precision of 2 tolerates a difference of 0.005, half a percent of the volume.
  expect(volumeOf(sphere!) / ((4 / 3) * Math.PI * 5000 ** 3)).toBeCloseTo(1, 2);
  // A triangle takes three 4-byte indices, hence the division by 12.
  expect(Buffer.from(sphere!.idx, "base64").length / 12).toBeLessThan(50_000);
});

test("a Rhino file shows its meshes, and its blocks where they are placed", async () => {
  const { askForMeshes, put } = await serveLibrary();
  const rhino = await createRequire(import.meta.url)("rhino3dm")();
  const mesh = new rhino.Mesh();
  for (const corner of [
    [0, 0, 0],
    [4, 0, 0],
    [4, 4, 0],
    [0, 4, 0],
  ])
    mesh.vertices().add(...corner);
  // One quad, which must arrive as two triangles; that is the 2 in the expected rows.
  mesh.faces().addQuadFace(0, 1, 2, 3);
  const file = new rhino.File3dm();
  const attributes = new rhino.ObjectAttributes();
  attributes.name = "Plate";
  file.objects().addMesh(mesh, attributes);
  // The definition holds the mesh but places nothing. It should show up through the reference
  // below, and not a second time by itself.
  file.instanceDefinitions().add("block", "", "", "", [0, 0, 0], [mesh], [new rhino.ObjectAttributes()]);
  const placed = new rhino.InstanceReference(
    file.instanceDefinitions().get(0).id,
    rhino.Transform.translationXYZ(30, 0, 0),
  );
  // Without attributes the block has no name, so its part is called by its position, "part_2".
  file.objects().addInstanceObject(placed, null);
  put("a.3dm", file.toByteArray());

  const body = await askForMeshes("cad-mesh", "a.3dm");
  // Rhino files come without the health report that the solids above have.
  expect(Object.keys(body)).toEqual(["parts"]);
  const shown = body.parts.map(({ name, pos, idx }) => {
    // Byte 12 is x of the second vertex, (4, 0, 0): 4 for the plate, and 4 + 30 = 34 for the block
    // that was moved.
    return [name, Buffer.from(pos, "base64").readFloatLE(12), Buffer.from(idx, "base64").length / 12];
  });
  expect(shown).toEqual([
    ["Plate", 4, 2],
    ["part_2", 34, 2],
  ]);
});

/**
 * Every string in `volumes` names three vertex numbers and becomes a volume with one triangle. The
 * first vertex has a unit behind x and lacks y, and the second does without the coordinates
 * element, to try the reader's leniency.
 */
const amfObject = (attributes: string, ...volumes: string[]) => {
  const triangles = volumes.map((corners) => {
    const [a, b, c] = corners.split(" ");
    return `<volume materialid="1"><triangle><v1>${a}</v1><v2>${b}</v2><v3>${c}</v3></triangle></volume>`;
  });
  return `<object ${attributes}><metadata type="name">x</metadata><mesh><vertices>
    <vertex><coordinates><x>1.5mm</x><z>-2e1</z></coordinates></vertex><vertex><x>3</x><y>4</y><z>5</z></vertex>
    </vertices>${triangles.join("")}</mesh></object>`;
};

test("an AMF file gives a part for each object, packed or not", async () => {
  const { askForMeshes, put } = await serveLibrary();
  // Four objects, two of which have triangles. The one without an id is third in the file but
  // second among those shown, which makes it "part_2".
  const amf = `<?xml version="1.0"?><amf unit="inch">${amfObject('id="7"', "0 1 1", "1 0 0")}
    <object id="8"></object>${amfObject("", "0 0 1")}${amfObject('id="9"')}</amf>`;
  put("a.amf", amf);
  put("packed.AMF", zip({ "readme.txt": "", "a.XML": amf }));
  for (const path of ["a.amf", "packed.AMF"]) {
    const { parts } = await askForMeshes("amf-mesh", path);
    expect(parts.map(({ name }) => name)).toEqual(["part_7", "part_2"]);
    // Copying into a fresh Uint8Array matters: a small Buffer may be a window into a larger shared
    // pool, and its `.buffer` would then be the whole pool.
    const [pos, idx] = [parts[0]!.pos, parts[0]!.idx].map(
      (text) => Uint8Array.from(Buffer.from(text, "base64")).buffer,
    );
    // The missing y reads as 0, "1.5mm" as 1.5 and "-2e1" as -20. The file's inch unit doesn't
    // scale the numbers.
    expect([...new Float32Array(pos!)]).toEqual([1.5, 0, -20, 3, 4, 5]);
    // Both volumes of the object end up in one index list.
    expect([...new Uint32Array(idx!)]).toEqual([0, 1, 1, 1, 0, 0]);
  }
});

/**
 * DXF is pairs of lines, a group code and its value. Codes 10 and 20 are the start of the line, 11
 * and 21 its end, so this draws from (0, 0) to (5, 5).
 */
const DXF_LINE = "0\nSECTION\n2\nENTITIES\n0\nLINE\n10\n0\n20\n0\n11\n5\n21\n5\n0\nENDSEC\n";

test("drawings are answered as pictures, until the file changes", async () => {
  const { ask, put } = await serveLibrary();
  const path = put("a.dxf", DXF_LINE);
  const archive = put("pack.zip", zip({ "in/a.PLT": "PD1,1;" }));
  const drawing = await ask("dxf-svg", "a.dxf");
  expect(drawing.headers.get("content-type")).toBe("image/svg+xml");
  expect(await drawing.text()).toContain('x2="5"');
  // The plot has no move before its first stroke, so the stroke starts at the origin.
  expect(await (await ask("plt-svg", `${archive}::in/a.PLT`)).text()).toContain("0,0 1,1");

  put("a.dxf", DXF_LINE.replace("11\n5", "11\n6"));
  // The new content is as long as the old and may be written within the same clock tick. Setting
  // the time to one second after the epoch makes the change certain to be seen, and shows that an
  // older time counts as a change too.
  utimesSync(path, 1, 1);
  expect(await (await ask("dxf-svg", "a.dxf")).text()).toContain('x2="6"');
});

test("an archive tells what it holds, in its own order", async () => {
  const { ask, put } = await serveLibrary();
  // The entries are deliberately out of alphabetical order, so a sorted listing would fail.
  put("a.ZIP", zip({ "b/": "", "b/c.txt": "abc", "a.txt": "" }));
  expect(await (await ask("zip-list", "a.ZIP")).json()).toEqual({
    entries: [
      { name: "b/", size: 0, isDirectory: true },
      { name: "b/c.txt", size: 3, isDirectory: false },
      { name: "a.txt", size: 0, isDirectory: false },
    ],
  });
});

test("what can't be shown is refused with its reason", async () => {
  const { ask, put, DATA_DIR } = await serveLibrary();
  put("a.txt", "a");
  put("splines.dxf", DXF_LINE.replace("LINE", "SPLINE"));
  // PU moves with the pen up, so the file is valid and yet draws nothing.
  put("moves.plt", "PU1,1;");
  put("packed.amf", zip({ "a.txt": "a" }));
  put("empty.amf", "<amf/>");
  put("damaged.fcstd", "PK");
  const archive = put("pack.zip", zip({ "a.txt": "a" }));
  // A real archive with a fitting entry, but in a folder outside the library, so its place is the
  // one reason to refuse it.
  const foreign = putFile(join(createTestFolder(), "foreign.zip"), zip({ "a.dxf": DXF_LINE }));
  // The rows also fix the order of the checks. The cad-mesh route judges the extension before
  // looking for the file, whereas "gone.txt" is reported missing before its ending matters.
  // "constructor" must not be mistaken for a known format through a property that plain objects
  // inherit.
  const refusals = [
    ["cad-mesh", "a", 400, "Unsupported extension for /api/cad-mesh"],
    ["cad-mesh", "gone.constructor", 400, "Unsupported extension for /api/cad-mesh"],
    ["cad-mesh", "gone.step", 404, "Not found"],
    ["cad-mesh", "damaged.fcstd", 500, expect.any(String)],
    ["dxf-svg", "", 400, "Invalid path"],
    ["dxf-svg", "../a.dxf", 400, "Invalid path"],
    ["dxf-svg", "gone.txt", 404, "Not found"],
    ["dxf-svg", "a.txt", 400, "Not a .dxf file"],
    ["dxf-svg", `${foreign}::a.dxf`, 403, "Access denied"],
    ["dxf-svg", `${DATA_DIR}/gone.zip::a.txt`, 404, "ZIP not found"],
    ["dxf-svg", `${archive}::a.txt`, 400, "Entry is not a .dxf file"],
    ["dxf-svg", `${archive}::a.dxf`, 404, "Entry not found in ZIP"],
    ["dxf-svg", "splines.dxf", 422, "No supported entities found in DXF"],
    ["plt-svg", "moves.plt", 422, "No drawable strokes found in PLT"],
    ["amf-mesh", "packed.amf", 422, "No AMF entry found in ZIP"],
    ["amf-mesh", "empty.amf", 422, "No parts found"],
    ["zip-list", "a.txt", 400, "Only .zip is supported"],
  ] as const;
  for (const [route, path, status, error] of refusals) {
    const answer = await ask(route, path);
    expect([path, answer.status, await answer.json()]).toEqual([path, status, { error }]);
  }
});

test("a conversion goes on while somebody waits for it, and is made anew when all had left", async () => {
  const { ask, askToLeave, put } = await serveLibrary();
  put("a.igs", solid("triangle.iges"));
  const leave = askToLeave("cad-mesh", "a.igs");
  const other = ask("cad-mesh", "a.igs");
  await leave();
  // The first request is gone by now; its leaving must not take the conversion away from the
  // second.
  expect((await other).status).toBe(200);
  put("b.igs", solid("triangle.iges"));
  // Here the sole request is given up at once. The next one must get a conversion of its own and
  // not the abandoned one's failure.
  await askToLeave("cad-mesh", "b.igs")();
  expect((await ask("cad-mesh", "b.igs")).status).toBe(200);
});
