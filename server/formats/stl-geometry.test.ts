/*
 * Writes small meshes as STL files and checks the report that parseSTLFile returns for them. The
 * table pairs each mesh with the health status and the exact issue texts expected, and the last
 * test covers format detection, truncation and a failing read.
 */
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { binaryStl, tetrahedron } from "../../testing/samples.ts";
import { parseSTLFile } from "./stl-geometry.ts";

const folder = createTestFolder();
const report = (content: string | Uint8Array) => parseSTLFile(putFile(join(folder, "a.stl"), content));

type Triangles = ReturnType<typeof tetrahedron>;
const slanted = tetrahedron()[3]!;

/** Triangles that share no corner: three open edges each. */
const loose = (count: number) =>
  Array.from({ length: count }, (_, i) => slanted.map(([x, y, z]) => [x + 20 * i, y, z])) as unknown as Triangles;

/**
 * Up to 20 open edges are a warning: six loose triangles have 18, seven have 21 and become an
 * error. The last mesh is far from closed but passes, since edges aren't counted above 100,000
 * triangles.
 */
const healths = {
  "a closed mesh": [tetrahedron(), "ok", []],
  "an empty one": [[], "warning", ["无三角面"]],
  "a few open edges": [loose(6), "warning", ["18 条非流形边"]],
  "many open edges": [loose(7), "error", ["21 条非流形边"]],
  "a triangle without an area": [
    [...tetrahedron(), [slanted[0], slanted[0], slanted[0]]],
    "warning",
    ["1 个退化面", "1 条非流形边"],
  ],
  "corners just beside the axis": [
    tetrahedron().map((triangle, i) => triangle.map(([x, y, z]) => [x || (i % 2 ? -1e-6 : 1e-6), y, z])),
    "ok",
    [],
  ],
  "more triangles than edges are counted for": [Array(100_001).fill(slanted), "ok", []],
} as unknown as Record<string, [Triangles, string, string[]]>;
for (const [name, [triangles, status, issues]] of Object.entries(healths)) {
  test(`the health of ${name} is ${status}`, () => {
    expect(report(binaryStl(triangles))).toMatchObject({ valid: true, health: { status, issues } });
  });
}

test("a binary file may begin with solid, and may not be shorter than it says", () => {
  const solid = binaryStl(tetrahedron(10));
  solid.write("solid sample");
  // A tetrahedron with legs of 10 has a volume of 1000 / 6 = 166.67 cubic millimetres, which is
  // 0.17 cm³. Its four triangles take 84 + 4 * 50 = 284 bytes.
  expect(report(solid)).toMatchObject({ format: "binary", dimensions: { x: 10, y: 10, z: 10 }, volumeCm3: 0.17 });
  expect(report(solid.subarray(0, -1))).toEqual({ valid: false, error: "文件截断：期望 284 字节，实际 283" });
  // Reading a folder fails, and the failure must come back as a report instead of being thrown.
  expect(parseSTLFile(folder)).toMatchObject({ valid: false, error: expect.stringContaining("EISDIR") });
});
