import { readFileSync } from "node:fs";
import { measureMesh } from "./mesh-measure.ts";
import { type BinaryStl, openBinaryStl, STL_HEADER_BYTES } from "./stl-reader.ts";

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
const MAX_HARMLESS_EDGES = 20;

/** Measures an STL file and says whether its mesh is sound. Never throws. */
export function parseSTLFile(path: string): StlReport {
  try {
    const bytes = readFileSync(path);
    if (bytes.length < STL_HEADER_BYTES) return { valid: false, error: "文件过小" };
    return isText(bytes) ? countFacets(bytes) : measureBinary(bytes);
  } catch (error) {
    return { valid: false, error: (error as Error).message };
  }
}

/** Binary files may begin with "solid" too. */
function isText(bytes: Buffer): boolean {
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
  if (bytes.length < stl.expectedBytes) {
    return { valid: false, error: `文件截断：期望 ${stl.expectedBytes} 字节，实际 ${bytes.length}` };
  }
  const { min, max, volumeCm3, degenerateTriangles } = measureMesh(stl, { degenerateBelow: SMALLEST_CROSS_SQUARED });
  const openEdges = stl.triangles <= MAX_TRIANGLES_FOR_EDGES ? countOpenEdges(stl) : 0;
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
  const flaw = openEdges > MAX_HARMLESS_EDGES ? "error" : "warning";
  return { status: issues.length === 0 ? "ok" : flaw, issues, checkedAt: new Date().toISOString() };
}

/** In a closed mesh every edge belongs to two triangles. Corners that agree to four decimals are the same point. */
function countOpenEdges(stl: BinaryStl): number {
  const points = new Map<string, number>();
  const trianglesAt = new Map<number, number>();
  const corners = new Float64Array(9);
  for (let index = 0; index < stl.triangles; index++) {
    stl.readCorners(index, corners);
    const [a, b, c] = [pointAt(0), pointAt(3), pointAt(6)];
    for (const edge of [edgeKey(a, b), edgeKey(b, c), edgeKey(c, a)]) {
      trianglesAt.set(edge, (trianglesAt.get(edge) ?? 0) + 1);
    }
  }
  return [...trianglesAt.values()].filter((triangles) => triangles !== 2).length;

  function pointAt(place: number): number {
    const key = `${decimals(corners[place]!)},${decimals(corners[place + 1]!)},${decimals(corners[place + 2]!)}`;
    const known = points.get(key) ?? points.size;
    points.set(key, known);
    return known;
  }
}

/** Halves are rounded away from zero; -0 is 0. */
function decimals(value: number): number {
  return Math.sign(value) * Math.round(Math.abs(value) * 10_000);
}

function edgeKey(one: number, other: number): number {
  return Math.min(one, other) * (3 * MAX_TRIANGLES_FOR_EDGES) + Math.max(one, other);
}

function round(value: number, places: number): number {
  return Math.round(value * 10 ** places) / 10 ** places;
}
