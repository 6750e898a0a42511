import type { PackedMesh, ShadedSurface } from "./packed-mesh.ts";
import { pickRows } from "./rows.ts";

/** Files with fewer triangles are drawn fast enough everywhere. */
const LARGE_FILE_TRIANGLES = 250_000;
/** So many cells lie along the longest side of the model. */
const LEVELS = [160, 56];

/** Lets large models be drawn with less detail. All points in one cell of a grid then count as one. */
export function addCoarserLevels(meshes: readonly PackedMesh[]): void {
  const triangles = meshes.reduce((sum, { indices }) => sum + indices.length / 3, 0);
  if (triangles < LARGE_FILE_TRIANGLES) return;
  const extent = (axis: number) =>
    Math.max(...meshes.map(({ max }) => max[axis]!)) - Math.min(...meshes.map(({ min }) => min[axis]!));
  const longestSide = Math.max(extent(0), extent(1), extent(2));
  for (const mesh of meshes) mesh.coarser = LEVELS.map((cells) => joinWithinCells(mesh, longestSide / cells));
}

function joinWithinCells(mesh: PackedMesh, cellSize: number): ShadedSurface {
  const joined = firstInSameCell(mesh, cellSize);
  const numbers = new Uint32Array(joined.length); // of the vertices that are still needed, plus one
  const needed: number[] = [];
  const corners: number[] = [];
  const numberOf = (vertex: number) => {
    if (numbers[vertex] === 0) numbers[vertex] = needed.push(vertex);
    return numbers[vertex]! - 1;
  };
  for (let corner = 0; corner < mesh.indices.length; corner += 3) {
    const a = joined[mesh.indices[corner]!]!;
    const b = joined[mesh.indices[corner + 1]!]!;
    const c = joined[mesh.indices[corner + 2]!]!;
    // Most triangles have become a line or a point.
    if (a !== b && b !== c && c !== a) corners.push(numberOf(a), numberOf(b), numberOf(c));
  }
  return {
    positions: pickRows(mesh.positions, needed),
    normals: pickRows(mesh.normals, needed),
    indices: Uint32Array.from(corners),
  };
}

function firstInSameCell({ positions, min, max }: PackedMesh, cellSize: number): Uint32Array {
  const cellOf = (vertex: number, axis: 0 | 1 | 2) =>
    Math.floor((positions[vertex * 3 + axis]! - min[axis]) / cellSize);
  const columns = Math.floor((max[0] - min[0]) / cellSize) + 1;
  const rows = Math.floor((max[1] - min[1]) / cellSize) + 1;
  const layers = Math.floor((max[2] - min[2]) / cellSize) + 1;
  const firsts = new Uint32Array(columns * rows * layers); // a vertex plus one; 0 is an empty cell
  const joined = new Uint32Array(positions.length / 3);
  for (let vertex = 0; vertex < joined.length; vertex++) {
    const cell = cellOf(vertex, 0) + columns * (cellOf(vertex, 1) + rows * cellOf(vertex, 2));
    firsts[cell] ||= vertex + 1;
    joined[vertex] = firsts[cell]! - 1;
  }
  return joined;
}
