import type { Material, Mesh, Object3D, Texture } from "three";

/** Gives back what an object tree holds in the graphics card's memory: geometries, materials and their pictures. */
export function disposeObject(root: Object3D): void {
  root.removeFromParent();
  root.traverse((object) => {
    const { geometry, material, userData } = object as Mesh;
    for (const one of [geometry, ...(userData.levels ?? [])]) one?.dispose();
    for (const one of [material ?? []].flat()) disposeMaterial(one);
  });
}

function disposeMaterial(material: Material & { map?: Texture | null }): void {
  material.map?.dispose();
  material.dispose();
}
