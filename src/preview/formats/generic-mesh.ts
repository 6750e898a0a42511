/*
 * Makes handlers for formats that are read from the file's own address, without a preview route,
 * and shows the meshes together with their volume and size.
 */
import { sizeOfMeshes, volumeOfMeshes } from "../mesh-measures.ts";
import { type MeshFile, type MeshFormat, readMeshes } from "../read-meshes.ts";
import type { ViewerHandler, ViewerLoad, ViewerLoadContext } from "../viewer/viewer-load.ts";

/** Files that are read as they are. */
export const meshViewerHandlers: readonly ViewerHandler[] = [
  meshHandler("STL", "stl"),
  meshHandler("PLY", "ply"),
  meshHandler("OBJ", "obj"),
  meshHandler("FBX", "fbx"),
  meshHandler("3DS", "3ds"),
  meshHandler("GLTF", "glb", "gltf"),
  meshHandler("DAE", "dae"),
];

/** Shows all meshes as one body. */
export function showMeshes({ meshes }: MeshFile, context: ViewerLoadContext, onLoaded: () => void): void {
  // One mesh with triangles is enough. This comes before fitObject, so a file without any leaves
  // the viewer's model alone and ends in the caller's catch.
  if (!meshes.some((mesh) => mesh.indices.length > 0)) throw new Error("No mesh data found");
  context.fitObject(meshes);
  onLoaded();
  context.showMaterialEstimate(volumeOfMeshes(meshes));
  context.showDimensions(sizeOfMeshes(meshes));
}

function meshHandler(label: string, ...exts: MeshFormat[]): ViewerHandler {
  const load: ViewerLoad = async (url, extension, _archiveMatch, context, onLoaded, onError) => {
    try {
      // The extension picks the format, which lets one handler serve both glb and gltf; the label
      // is for the log only.
      const file = await readMeshes(url, extension as MeshFormat, context.signal);
      if (context.isCurrentGen()) showMeshes(file, context, onLoaded);
    } catch (error) {
      if (!context.isCurrentGen()) return;
      console.warn(`${label} load error`, error);
      onError(error);
    }
  };
  return { exts, load };
}
