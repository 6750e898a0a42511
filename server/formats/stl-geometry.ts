/*
 * Reads a whole STL file into memory, decides whether it is text or binary, and reports its size
 * and the health of its mesh. Text files only have their facets counted. Binary ones are measured,
 * and the flaws found on the way are collected as issues, from which the status is judged at the
 * end. Failures come back as a report with valid set to false.
 */
import { readFileSync } from "node:fs";
import { countLooseEdges } from "./mesh-edges.ts";
import { measureMesh } from "./mesh-measure.ts";
import { openBinaryStl, STL_HEADER_BYTES } from "./stl-reader.ts";

interface ShapeReport {
  valid: true;
  format: "binary" | "ascii";
  triangles: number;
  /** In the file's own unit; null for a text file, whose facets are only counted. */
  dimensions: { x: number; y: number; z: number } | null;
  /** When the unit is a millimetre. */
  volumeCm3: number | null;
  health: { status: "ok" | "warning" | "error"; issues: string[]; checkedAt: string };
}

export type StlReport = ShapeReport | { valid: false; error: string };

const FACET_PHRASE = "facet normal";
const SMALLEST_CROSS_SQUARED = 1e-18;
/** In larger meshes the edges would fill the memory. */
const MAX_TRIANGLES_FOR_EDGES = 100_000;
const UNCOUNTED = { open: 0, nonManifold: 0 };
const MAX_HARMLESS_EDGES = 20;

/** Measures an STL file and says whether its mesh is sound. Never throws. */
export function parseSTLFile(path: string): StlReport {
  try {
    const bytes = readFileSync(path);
    // The triangle count is read at byte 80 and takes four bytes, so a shorter file can't be
    // opened as binary.
    if (bytes.length < STL_HEADER_BYTES) return { valid: false, error: "文件过小" };
    return isText(bytes) ? countFacets(bytes) : measureBinary(bytes);
  } catch (error) {
    return { valid: false, error: (error as Error).message };
  }
}

/** Binary files may begin with "solid" too. */
function isText(bytes: Buffer): boolean {
  // The first 256 bytes must begin with "solid" after any white space, and the facet phrase must
  // occur somewhere in the file. A binary file whose header text is "solid sample" fails the
  // second test and is measured as binary.
  return bytes.toString("utf8", 0, 256).trimStart().startsWith("solid") && bytes.includes(FACET_PHRASE);
}

function countFacets(bytes: Buffer): StlReport {
  let triangles = 0;
  for (let at = bytes.indexOf(FACET_PHRASE); at >= 0; at = bytes.indexOf(FACET_PHRASE, at + FACET_PHRASE.length)) {
    triangles++;
  }
  return { valid: true, format: "ascii", triangles, dimensions: null, volumeCm3: null, health: judge([]) };
}

function measureBinary(bytes: Buffer): StlReport {
  const stl = openBinaryStl(bytes);
  // Only missing bytes are refused; bytes after the last triangle are tolerated.
  if (bytes.length < stl.expectedBytes) {
    return { valid: false, error: `文件截断：期望 ${stl.expectedBytes} 字节，实际 ${bytes.length}` };
  }
  const { min, max, volumeCm3, degenerateTriangles } = measureMesh(stl, { degenerateBelow: SMALLEST_CROSS_SQUARED });
  // Above the limit both counts are zero, so such a mesh gets no issue about its edges, whatever
  // their state.
  const { open, nonManifold } = stl.triangles <= MAX_TRIANGLES_FOR_EDGES ? countLooseEdges(stl) : UNCOUNTED;
  const openEdges = open + nonManifold;
  const issues = [
    ...(stl.triangles === 0 ? ["无三角面"] : []),
    ...(degenerateTriangles > 0 ? [`${degenerateTriangles} 个退化面`] : []),
    ...(openEdges > 0 ? [`${openEdges} 条非流形边`] : []),
  ];
  return {
    valid: true,
    format: "binary",
    triangles: stl.triangles,
    dimensions: { x: round(max.x - min.x, 1), y: round(max.y - min.y, 1), z: round(max.z - min.z, 1) },
    volumeCm3: round(volumeCm3, 2),
    health: judge(issues, openEdges),
  };
}

function judge(issues: string[], openEdges = 0): ShapeReport["health"] {
  // Only open edges can make an error; degenerate triangles or an empty mesh stay a warning
  // however many issues there are.
  const flaw = openEdges > MAX_HARMLESS_EDGES ? "error" : "warning";
  return { status: issues.length === 0 ? "ok" : flaw, issues, checkedAt: new Date().toISOString() };
}

function round(value: number, places: number): number {
  // With two places 0.1667 becomes 16.67, then 17, then 0.17.
  return Math.round(value * 10 ** places) / 10 ** places;
}
