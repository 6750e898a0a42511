/*
 * Runs analyzeModel on small files made on the spot, from the path on disk to the finished
 * analysis. The helper analyze writes the content under a given name, whose extension decides how
 * it is read. The cases go through the mesh estimate, the slicer's notes inside a 3MF package, and
 * files that yield null. None of them sets useCli, so no slicer is run.
 */
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { boxStl } from "../../../testing/model-files.ts";
import { asciiStl, binaryStl, tetrahedron, threeMf, zip } from "../../../testing/samples.ts";
import { analyzeModel } from "./model-analyzer.ts";

/** Threads start slowly on a busy machine. */
const UNHURRIED = { timeout: 300_000 };

/**
 * All tests share this folder, so each file has a name of its own.
 */
const folder = createTestFolder();
const analyze = (name: string, content: string | Uint8Array, options?: Parameters<typeof analyzeModel>[1]) =>
  analyzeModel(putFile(join(folder, name), content), options);

test("the weight of a mesh is that of its shell and some infill", UNHURRIED, async () => {
  // The extension is in capitals because case mustn't matter. The expected figures rest on the
  // default settings, which apply when no "bambu" profile is loaded.
  const analysis = await analyze("box.STL", boxStl([10, 20, 30]));
  // 2.2 square decimetres of a wall of 0.84 mm, and 15 % of what is left of 6 cubic centimetres.
  expect(analysis).toEqual({
    source: "geometry_stl",
    weight: {
      grams: 3.1,
      accuracy: "±40%",
      unreliable: false,
      solidVolumeCm3: 6,
      shellRatio: 0.31,
      paramSource: "default",
      source: "geometry_stl",
    },
    dimensions: { x: 10, y: 20, z: 30, mm: true },
    support: { needed: true, level: "high", grams: 1.1, overhangRate: 27.7, source: "geometry_stl" },
    material: { type: "PLA", density: 1.25, source: "default" },
    printTime: { seconds: 741, human: "12分钟", accuracy: "±50%", source: "geometry_stl" },
    triangles: 12,
    health: { watertight: true, openEdges: 0, nonManifoldEdges: 0, degenerateTriangles: 0 },
  });
});

test("thin walls make the estimate unreliable, and the caller's own settings replace ours", UNHURRIED, async () => {
  // The surface of 5200 mm² × 0.84 mm makes a shell of 4.37 cm³, more than the 2.5 cm³ of the
  // whole plate.
  const thin = await analyze("thin.stl", boxStl([50, 50, 1]));
  expect(thin?.weight).toMatchObject({ unreliable: true, accuracy: "±60%" });
  // The wall makes these settings custom. An infill of 0 counts as not given, so the default of
  // 0.15 stands in for it.
  const own = { wallThickness: 2, infillRatio: 0, density: 1, materialType: "ABS" };
  const heavy = await analyze("own.stl", boxStl([100, 100, 100]), own);
  expect(heavy).toMatchObject({ material: { type: "ABS", density: 1, source: "custom" } });
  expect(heavy?.weight.grams).toBe(252); // 120 of shell, and 15 % of the other 880
  // A density alone doesn't make the settings custom, so the 9 is ignored.
  expect((await analyze("density.stl", boxStl([9, 9, 9]), { density: 9 }))?.material.density).toBe(1.25);
});

test("flaws of a mesh are counted", UNHURRIED, async () => {
  const [first, second, third, slanted] = tetrahedron();
  // The slanted face stands twice, so each of its three edges belongs to more than two triangles.
  // The last triangle has two equal corners and thus no area.
  const flawed = binaryStl([first!, second!, third!, slanted!, slanted!, [slanted![0], slanted![0], slanted![1]]]);
  expect((await analyze("flawed.stl", flawed))?.health).toEqual({
    watertight: false,
    openEdges: 1,
    nonManifoldEdges: 3,
    degenerateTriangles: 1,
  });
});

const plate = (weight: number, filaments: string, more = "") => `<plate>
  <metadata key="index" value="1"/><metadata key="printer_model_id" value="BL-A1"/>
  <metadata key="prediction" value="3900"/><metadata key="weight" value="${weight}"/>${more}
  ${filaments}</plate>`;
/**
 * The tag closes itself, as readPlate passes over filament tags that don't.
 */
const filament = (type: string, grams: number) =>
  `<filament id="1" tray_info_idx="GFA00" type="${type}" color="#FFFFFF" used_m="1.5" used_g="${grams}" />`;
/**
 * The lone plate tag after the last plate is never closed. Reading must stop there and still keep
 * the plates before it.
 */
const sliced = (...plates: string[]) =>
  threeMf({
    members: {
      "Metadata/slice_info.config": `<?xml version="1.0"?><config><header>
        <header_item key="X-BBL-Client-Type" value="slicer"/><header_item key="X-BBL-Client-Version" value="01.09"/>
        </header>${plates.join("")}<plate></config>`,
    },
  });

test("what a slicer has noted in the file counts more than the mesh", UNHURRIED, async () => {
  const one = await analyze("one.3mf", sliced(plate(24, filament("PETG", 24))));
  // The weight comes from the notes, but dimensions and triangles still come from the mesh. With
  // one filament nothing is lost between colours, so net and whole weight agree.
  expect(one).toMatchObject({
    source: "slice_info",
    weight: { grams: 24, netGrams: 24, accuracy: "±1%", multiColor: false, filamentCount: 1 },
    dimensions: { x: 10, y: 10, z: 10 },
    support: { needed: false, level: "none", grams: 0 },
    material: { type: "PETG", density: 1.27, filaments: [{ type: "PETG", color: "#FFFFFF", grams: 24, meters: 1.5 }] },
    printTime: { seconds: 3900, human: "1小时5分" },
    triangles: 4,
    plates: 1,
    printer: "BL-A1",
    slicer: "slicer 01.09",
  });
  const support = `<metadata key="support_used" value="true"/>`;
  const two = await analyze(
    "two.3mf",
    sliced(plate(20, filament("PLA", 20)), plate(40, filament("PLA-CF", 20), support)),
  );
  // The plates add up to 60 g, and two filaments make that 60 / 1.2 = 50 net. Supports on one
  // plate are enough to count 15 % of the whole, 9 g. Both filaments weigh 20 g, so the later one
  // names the material, and its unlisted type gets the fallback density.
  expect(two).toMatchObject({
    weight: { grams: 60, netGrams: 50, accuracy: "±20%（含AMS废料）", multiColor: true },
    support: { needed: true, level: "medium", grams: 9 },
    material: { type: "PLA-CF", density: 1.25 },
    printTime: { seconds: 7800 },
  });
});

test("a 3MF file that nobody has sliced is measured, also one that holds an STL file", UNHURRIED, async () => {
  expect(await analyze("plain.3mf", threeMf())).toMatchObject({ source: "geometry_3mf", dimensions: { x: 10 } });
  // The model part holds no mesh, so the measures must be those of the STL file. The source still
  // follows the outer file's extension.
  const withStl = zip({ "3D/3dmodel.model": "<model/>", "Parts/A.STL": boxStl([1, 2, 3]) });
  expect(await analyze("stl.3mf", withStl)).toMatchObject({ source: "geometry_3mf", dimensions: { x: 1, y: 2, z: 3 } });
});

/**
 * In turn: STL as text, a last byte missing, a corner at infinity, a package without a mesh, and
 * an extension that isn't analysed.
 */
const UNKNOWN: Record<string, string | Uint8Array> = {
  "text.stl": asciiStl(),
  "cut.stl": binaryStl().subarray(0, -1),
  "endless.stl": boxStl([1, 1, Number.POSITIVE_INFINITY]),
  "empty.3mf": zip({ "3D/3dmodel.model": "<model/>" }),
  "a.step": "ISO-10303-21;",
};
for (const [name, content] of Object.entries(UNKNOWN)) {
  test(`nothing is told of ${name}`, async () => {
    expect(await analyze(name, content)).toBeNull();
  });
}
