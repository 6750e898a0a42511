/*
 * Writes STL samples to a test folder and checks what analyzeStl finds in them. The first tests
 * fix the measurements of good files, a table then pairs each kind of broken file with its exact
 * reason, and the last group guards against running times that explode on long lines.
 */
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { asciiStl, binaryStl, tetrahedron } from "../../../testing/samples.ts";
import { analyzeStl, MAX_TRIANGLES } from "./stl.ts";

const folder = createTestFolder();

/**
 * Every call uses the same path. That works because analyzeStl has finished with the file when it
 * returns.
 */
function analyze(content: string | Uint8Array) {
  return analyzeStl(putFile(join(folder, "mesh.stl"), content));
}

test("a binary STL is measured, whichever way its triangles are wound", () => {
  // Swapping two corners turns a triangle over and flips the sign of its share in the volume. Both
  // windings must still give 4.5, so the sign may not show in the result.
  const inverted = tetrahedron(30).map(([a, b, c]) => [a, c, b] as const);
  for (const triangles of [tetrahedron(30), inverted]) {
    // A corner with three edges of 30 mm at right angles holds 30 * 30 * 30 / 6 = 4500 cubic
    // millimetres, which is 4.5 cubic centimetres.
    expect(analyze(binaryStl(triangles)).properties).toEqual({
      format: "STL-Binary",
      triangles: 4,
      dimensions: { x: 30, y: 30, z: 30 },
      volumeCm3: 4.5,
      health: "ok",
      issues: [],
      boundingBox: { minX: 0, minY: 0, minZ: 0, maxX: 30, maxY: 30, maxZ: 30 },
    });
  }
});

test("a triangle without an area is a warning", () => {
  // Three equal corners span no area, so their cross product is zero. The triangle still counts:
  // four and one make five.
  const point = [1, 2, 3] as const;
  const { properties } = analyze(binaryStl([...tetrahedron(), [point, point, point]]));
  expect(properties).toMatchObject({ triangles: 5, health: "warning", issues: ["degenerate_triangles"] });
});

test("a text STL is counted, and its length decides when a binary one begins like a text", () => {
  expect(analyze(asciiStl()).properties).toEqual({ format: "STL-ASCII", triangles: 4, health: "ok", issues: [] });
  const binary = binaryStl();
  // This overwrites only the start of the free header text. Count and length stay right, so the
  // file must still be taken for a binary one.
  binary.write("solid cube");
  expect(analyze(binary).properties).toMatchObject({ format: "STL-Binary" });
});

/**
 * The length fits the count exactly, 84 + 50 * 1,000,001 = 50,000,134 bytes, so only the triangle
 * limit can reject this file.
 */
const tooMany = Buffer.alloc(84 + 50 * (MAX_TRIANGLES + 1));
tooMany.writeUInt32LE(MAX_TRIANGLES + 1, 80);

/**
 * The reason shows which check stopped a file. A text in capitals doesn't pass the lower-case test
 * for "solid" and so gets the reason of the binary check, while 1e999 is written like a number but
 * becomes Infinity.
 */
const broken: [what: string, content: string | Uint8Array, reason: string][] = [
  ["a file shorter than a header", Buffer.alloc(83), "stl_size_invalid"],
  ["a truncated file", binaryStl().subarray(0, -1), "binary_length_or_triangle_count"],
  ["more triangles than we read", tooMany, "binary_length_or_triangle_count"],
  [
    "a corner that is no number",
    binaryStl([
      [
        [0, 0, 0],
        [1, Number.NaN, 0],
        [0, 1, 0],
      ],
    ]),
    "non_finite_coordinate",
  ],
  ["a text in capitals", asciiStl().toUpperCase(), "binary_length_or_triangle_count"],
  ["a text without its last line", asciiStl().replace("endsolid", ""), "ascii_framing"],
  ["a text without a whole facet", asciiStl().replaceAll("endloop", ""), "ascii_triangle_count"],
  ["a text with an infinite corner", asciiStl().replace("vertex 10", "vertex 1e999"), "non_finite_coordinate"],
  [
    "a text in another encoding",
    Buffer.from(asciiStl().replace("sample", "W\xfcrfel"), "latin1"),
    "ascii_decode_or_parse_failed",
  ],
];
for (const [what, content, reason] of broken) {
  test(`${what} is rejected`, () => {
    expect(analyze(content)).toMatchObject({ status: "rejected", fallbackReason: reason, properties: null });
  });
}

// Repeated beginnings invite a search to start anew at each piece, which would take time growing
// with the square of the length.
for (const piece of ["endsolid", "facet ", "facet normal 1 1 1 outer loop "]) {
  test(`megabytes of "${piece}" on one line are looked through in one go`, () => {
    const start = performance.now();
    expect(analyze(`solid ${piece.repeat(500_000)}`).status).toBe("rejected");
    // The bound is wide on purpose: a slow machine should pass, quadratic time should not.
    expect(performance.now() - start).toBeLessThan(30_000);
  });
}
