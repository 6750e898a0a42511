import { Box3, type Object3D, Vector3 } from "three";
import { type Size, sizeOfMeshes } from "../../preview/mesh-measures.ts";
import { createModelMaterial, createModelObject, createPartMaterial, PART_COLORS } from "../../preview/mesh-object.ts";
import { previewRoute } from "../../preview/preview-address.ts";
import { type MeshFormat, readMeshes } from "../../preview/read-meshes.ts";
import { type UpAxis, upAxisOf } from "../../preview/up-axis.ts";
import type { FolderItem } from "./folder-items.ts";
import { readGltfScene } from "./gltf-scene.ts";

/** A model as the folder view shows it. */
export interface FileModel {
  object: Object3D;
  up: UpAxis;
  /** In mm. */
  size: Size;
  /** Only 3MF files have parts that can be looked at one by one. */
  parts: { mesh: Object3D; size: Size; color: string }[];
}

export async function readFileModel({ url, extension }: FolderItem, signal: AbortSignal): Promise<FileModel> {
  const up = upAxisOf(extension);
  if (extension === "glb" || extension === "gltf") {
    const object = await readGltfScene(url, signal);
    return { object, up, size: new Box3().setFromObject(object).getSize(new Vector3()), parts: [] };
  }
  const hasParts = extension === "3mf";
  const { meshes } = hasParts
    ? await readMeshes(previewRoute("/api/3mf-parts", url), "parts", signal)
    : await readMeshes(url, extension as MeshFormat, signal);
  if (!meshes.some(({ indices }) => indices.length > 0)) throw new Error("No mesh data found");
  const object = createModelObject(meshes, hasParts ? createPartMaterial : () => createModelMaterial());
  const partOf = (mesh: Object3D, index: number) => ({
    mesh,
    size: sizeOfMeshes([meshes[index]!]),
    color: PART_COLORS[index % PART_COLORS.length]!,
  });
  return { object, up, size: sizeOfMeshes(meshes), parts: hasParts ? object.children.map(partOf) : [] };
}
