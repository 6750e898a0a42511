/*
 * Turns the bytes of a binary STL file into the measures that the weight estimate needs. The
 * checks run from cheap to dear: length, triangle count, measuring, and the edge count last, so
 * that unusable files are dropped early.
 */
import { countLooseEdges } from "../../formats/mesh-edges.ts";
import { measureMesh } from "../../formats/mesh-measure.ts";
import { openBinaryStl, STL_HEADER_BYTES } from "../../formats/stl-reader.ts";

export interface Dimensions {
  /** In whole millimetres, like the others. */
  x: number;
  y: number;
  z: number;
  mm: true;
}

export interface MeshGeometry {
  volumeCm3: number;
  surfaceAreaMm2: number;
  dimensions: Dimensions;
  triangles: number;
  health: { watertight: boolean; openEdges: number; nonManifoldEdges: number; degenerateTriangles: number };
}

const SMALLEST_CROSS_SQUARED = 1e-18;

/** Null when the bytes are no binary STL file, or its size can't be told. */
export function parseStlGeometry(bytes: Uint8Array): MeshGeometry | null {
  if (bytes.length < STL_HEADER_BYTES) return null;
  const stl = openBinaryStl(bytes);
  // Bytes beyond the expected length are accepted; a file that is even one byte short is refused.
  if (stl.triangles === 0 || bytes.length < stl.expectedBytes) return null;
  const measures = measureMesh(stl, { degenerateBelow: SMALLEST_CROSS_SQUARED });
  const { min, max, volumeCm3, surface, degenerateTriangles } = measures;
  // One sum tests both, since NaN or infinity in either carries through.
  if (!Number.isFinite(volumeCm3 + surface)) return null; // a corner lies nowhere
  const { open, nonManifold } = countLooseEdges(stl);
  return {
    volumeCm3,
    surfaceAreaMm2: surface,
    dimensions: {
      x: Math.round(max.x - min.x),
      y: Math.round(max.y - min.y),
      z: Math.round(max.z - min.z),
      mm: true,
    },
    triangles: stl.triangles,
    health: {
      watertight: open + nonManifold === 0,
      openEdges: open,
      nonManifoldEdges: nonManifold,
      degenerateTriangles,
    },
  };
}
