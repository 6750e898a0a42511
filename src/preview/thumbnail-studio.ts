import {
  DoubleSide,
  Mesh,
  MeshBasicMaterial,
  type Object3D,
  PerspectiveCamera,
  PlaneGeometry,
  SRGBColorSpace,
  Texture,
} from "three";
import { el } from "../shell/element.ts";
import { disposeObject } from "./dispose-scene.ts";
import { createModelMaterial, createModelObject } from "./mesh-object.ts";
import type { PackedMesh } from "./read-meshes.ts";
import { createStudio, createStudioRenderer, MODEL_SIZE } from "./studio.ts";
import type { ThumbnailSubject } from "./thumb-renderer.ts";
import type { UpAxis } from "./up-axis.ts";

const CLEAR_COLOR = "#12141c";
const JPEG_QUALITY = 0.82;
const CAMERA_DISTANCE = 1.7 * MODEL_SIZE;

export type ThumbnailStudio = ReturnType<typeof createThumbnailStudio>;

/** Takes all thumbnails on one canvas, each in one go, so that several files can be loaded at the same time. */
export function createThumbnailStudio() {
  const canvas = el("canvas");
  const renderer = createStudioRenderer(canvas, CLEAR_COLOR, true);
  const studio = createStudio(renderer);
  const camera = new PerspectiveCamera(45, 1, 1, 50 * CAMERA_DISTANCE);
  camera.position.set(1.1, 0.8, 1.1).multiplyScalar(CAMERA_DISTANCE);
  return { takePicture };

  function takePicture(subject: NonNullable<ThumbnailSubject>, up: UpAxis, size: number): string {
    const isPicture = subject instanceof HTMLImageElement;
    const object = isPicture ? imagePlaneMesh(subject) : modelObject(subject);
    try {
      return draw(object, isPicture ? "y" : up, size);
    } finally {
      disposeObject(object);
      renderer.renderLists.dispose();
      renderer.info.reset();
    }
  }

  function draw(object: Object3D, up: UpAxis, size: number): string {
    if (canvas.width !== size) renderer.setSize(size, size, false);
    studio.place(object, up);
    camera.up.set(0, up === "y" ? 1 : 0, up === "z" ? 1 : 0);
    camera.lookAt(0, 0, 0);
    renderer.shadowMap.needsUpdate = true;
    renderer.render(studio.scene, camera);
    return canvas.toDataURL("image/jpeg", JPEG_QUALITY);
  }
}

/** A small picture doesn't need all details of a large model. */
function modelObject(meshes: readonly PackedMesh[]): Object3D {
  const simpler = meshes.map((mesh) => ({ ...mesh, ...mesh.coarser[0], coarser: [] }));
  return createModelObject(simpler, () => createModelMaterial());
}

/** A picture that stands upright in the scene. */
function imagePlaneMesh(image: HTMLImageElement): Mesh {
  const texture = new Texture(image);
  texture.colorSpace = SRGBColorSpace;
  texture.needsUpdate = true;
  const aspect = image.naturalWidth / image.naturalHeight || 1;
  const plane = new PlaneGeometry(Math.min(100, 100 * aspect), Math.min(100, 100 / aspect));
  return new Mesh(plane, new MeshBasicMaterial({ map: texture, side: DoubleSide, toneMapped: false }));
}
