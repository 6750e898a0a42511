import type { PackedMesh } from "./read-meshes.ts";

export interface Size {
  x: number;
  y: number;
  z: number;
}

/** In mm, over all meshes together. */
export function sizeOfMeshes(meshes: readonly PackedMesh[]): Size {
  const extent = (axis: 0 | 1 | 2) => {
    const from = Math.min(...meshes.map(({ min }) => min[axis]));
    const to = Math.max(...meshes.map(({ max }) => max[axis]));
    return Math.max(0, to - from); // without any point it would be negative
  };
  return { x: extent(0), y: extent(1), z: extent(2) };
}

/** In mm³. */
export function volumeOfMeshes(meshes: readonly PackedMesh[]): number {
  return meshes.reduce((sum, mesh) => sum + mesh.volumeMm3, 0);
}
