import { MAX_MESH_ELEMENTS } from "../../formats/triplet-list.ts";

export const tooLarge = () => new Error("The model is too large for a preview.");

/** Counts what the meshes of one file hold together: a short file can place one mesh a million times. */
export interface MeshBudget {
  /** Takes vertices and triangles; fails when nothing is left. */
  take(elements: number): void;
}

export function createMeshBudget(): MeshBudget {
  let left = MAX_MESH_ELEMENTS;
  return {
    take(elements) {
      left -= elements;
      if (left < 0) throw tooLarge();
    },
  };
}
