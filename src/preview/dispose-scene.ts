import { type Material, type Mesh, type Object3D, Texture } from "three";

/** Gives back what an object tree holds in the graphics card's memory: geometries, materials and their pictures. */
export function disposeObject(root: Object3D): void {
  root.removeFromParent();
  root.traverse((object) => {
    const { geometry, material, userData } = object as Mesh;
    for (const one of [geometry, ...(userData.levels ?? [])]) one?.dispose();
    for (const one of [material ?? []].flat()) disposeMaterial(one);
  });
}

function disposeMaterial(material: Material): void {
  for (const value of Object.values(material)) if (value instanceof Texture) value.dispose();
  material.dispose();
}
