import {
  Box3,
  BufferAttribute,
  BufferGeometry,
  DoubleSide,
  Group,
  type Material,
  Mesh,
  MeshPhongMaterial,
  type Object3D,
  Sphere,
  Vector3,
} from "three";
import type { PackedMesh, ShadedSurface } from "./read-meshes.ts";

const MODEL_COLOR = "#00c270";
/** For the parts of a model, in turn. */
export const PART_COLORS = [MODEL_COLOR, "#4e9ff5", "#ff9f43", "#c061f7", "#ff6b6b", "#26de81", "#4ecdc4", "#ffd32a"];

/** Both sides are drawn: many files have some triangles the wrong way round. */
export function createModelMaterial(color = MODEL_COLOR): MeshPhongMaterial {
  return new MeshPhongMaterial({ color, shininess: 50, specular: "#222222", side: DoubleSide });
}

/** A mesh of a large file, whose geometry can be changed for one of less detail. */
export interface LeveledMesh extends Mesh {
  userData: { levels: BufferGeometry[] };
}

/** One object of all meshes of a file, in their order. */
export function createModelObject(meshes: readonly PackedMesh[], materialOf: (index: number) => Material): Group {
  return new Group().add(...meshes.map((packed, index) => createMesh(packed, materialOf(index))));
}

/** The material of a part, by its number. */
export function createPartMaterial(index: number): MeshPhongMaterial {
  return createModelMaterial(PART_COLORS[index % PART_COLORS.length]);
}

export function setWireframe(object: Object3D, isOn: boolean): void {
  object.traverse((part) => {
    if (part instanceof Mesh) part.material.wireframe = isOn;
  });
}

function createMesh(packed: PackedMesh, material: Material): Mesh {
  const box = new Box3(new Vector3(...packed.min), new Vector3(...packed.max));
  const levels = [packed, ...packed.coarser].map((surface) => createGeometry(surface, box));
  const mesh = new Mesh(levels[0], material);
  if (levels.length > 1) mesh.userData.levels = levels;
  return mesh;
}

/** Everything was measured by the reader, so that a large mesh doesn't hold up the page here. */
function createGeometry({ positions, normals, indices }: ShadedSurface, box: Box3): BufferGeometry {
  const geometry = new BufferGeometry();
  geometry.setAttribute("position", new BufferAttribute(positions, 3));
  geometry.setAttribute("normal", new BufferAttribute(normals, 3));
  geometry.setIndex(new BufferAttribute(indices, 1));
  geometry.boundingBox = box;
  geometry.boundingSphere = box.getBoundingSphere(new Sphere());
  return geometry;
}
