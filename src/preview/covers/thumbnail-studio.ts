import { Box3, PerspectiveCamera, Vector3 } from "three";
import { el } from "../../shell/element.ts";
import { cameraPlace } from "../camera-place.ts";
import { disposeObject } from "../dispose-scene.ts";
import { createModelMaterial, createModelObject } from "../mesh-object.ts";
import type { PackedMesh } from "../read-meshes.ts";
import { createStudio, createStudioRenderer, MODEL_SIZE } from "../studio.ts";
import type { UpAxis } from "../up-axis.ts";

const CLEAR_COLOR = "#12141c";
const CAMERA_DISTANCE = 1.7 * MODEL_SIZE;

const FROM_AFAR = new Vector3(1.1, 0.8, 1.1).multiplyScalar(CAMERA_DISTANCE);

export interface ThumbnailLook {
  /** The model fills the picture, and a flat one shows its face. */
  isCloseUp?: boolean;
  /** For its parts, in turn. */
  partColors?: readonly string[];
}

export type ThumbnailStudio = ReturnType<typeof createThumbnailStudio>;

/** Draws all thumbnails on one canvas: each picture has to be read before the next one is drawn. */
export function createThumbnailStudio() {
  const canvas = el("canvas");
  const renderer = createStudioRenderer(canvas, CLEAR_COLOR, true);
  const studio = createStudio(renderer);
  const camera = new PerspectiveCamera(45, 1, 1, 50 * CAMERA_DISTANCE);
  return { takePicture };

  function takePicture(
    meshes: readonly PackedMesh[],
    up: UpAxis,
    size: number,
    { isCloseUp = false, partColors = [] }: ThumbnailLook = {},
  ): HTMLCanvasElement {
    // A small picture doesn't need all details of a large model.
    const simpler = meshes.map((mesh) => ({ ...mesh, ...mesh.coarser[0], coarser: [] }));
    const object = createModelObject(simpler, (index) => createModelMaterial(partColors[index % partColors.length]));
    try {
      if (canvas.width !== size) renderer.setSize(size, size, false);
      studio.place(object, up);
      if (isCloseUp)
        camera.position.copy(cameraPlace(new Box3().setFromObject(object).getSize(new Vector3()), up, camera));
      else camera.position.copy(FROM_AFAR);
      camera.up.set(0, up === "y" ? 1 : 0, up === "z" ? 1 : 0);
      camera.lookAt(0, 0, 0);
      renderer.shadowMap.needsUpdate = true;
      renderer.render(studio.scene, camera);
      return canvas;
    } finally {
      disposeObject(object);
      renderer.renderLists.dispose();
      renderer.info.reset();
    }
  }
}
