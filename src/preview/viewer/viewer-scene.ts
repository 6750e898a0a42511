import { Box3, type Object3D, type PerspectiveCamera, Vector3 } from "three";
import type { Size } from "../mesh-measures.ts";
import { createModelMaterial, createModelObject, createPartMaterial, setWireframe } from "../mesh-object.ts";
import type { PackedMesh } from "../read-meshes.ts";
import type { UpAxis } from "../up-axis.ts";
import { cornersOf } from "./dimension-lines.ts";
import { followPartClicks } from "./part-picking.ts";
import { createViewerDimensions } from "./viewer-dimensions.ts";
import { createViewerParts } from "./viewer-parts.ts";
import { createViewerStage } from "./viewer-stage.ts";

/** From where a model is seen at first. */
const HOME = new Vector3(220, 160, 220);
/** The part of a narrow panel's width that the model may take. */
const WIDTH_SHARE = 0.7;

export type ViewerScene = ReturnType<typeof createViewerScene>;

/**
 * What the viewer shows in 3D: one model with its parts and its dimensions. Throws when the device can't draw in 3D.
 * This and all that it imports is loaded after the page has started, since it is larger than all the rest.
 */
export function createViewerScene(
  canvas: HTMLCanvasElement,
  panel: HTMLElement,
  { onDrawn, onPick }: { onDrawn: (object: Object3D | null) => void; onPick: (part: number) => void },
) {
  let up: UpAxis = "z";
  let isWireframe = false;
  const stage = createViewerStage(canvas, panel, (camera, object) => {
    onDrawn(object);
    dimensions.draw(camera, up);
  });
  const parts = createViewerParts(stage);
  const dimensions = createViewerDimensions(panel, parts.measured);
  followPartClicks(canvas, stage.camera, parts.meshes, onPick);
  return {
    buildBody,
    buildParts,
    stand,
    showParts: parts.show,
    measure,
    forgetMeasures,
    remove: stage.remove,
    hasModel: () => stage.shownObject() !== null,
    selectPart: parts.select,
    selectedPart: parts.selected,
    lookFromHome,
    toggleWireframe,
    toggleDimensions,
    takePicture,
    pause: stage.pause,
    resume: stage.resume,
  };

  function buildBody(meshes: readonly PackedMesh[]): Object3D {
    return createModelObject(meshes, () => createModelMaterial());
  }

  function buildParts(meshes: readonly PackedMesh[]): Object3D {
    return createModelObject(meshes, createPartMaterial);
  }

  /** Shows an object, whole and from its best side. */
  function stand(object: Object3D, upAxis: UpAxis): void {
    up = upAxis;
    isWireframe = false;
    stage.show(object, up);
    lookFromHome();
  }

  function measure(size: Size): void {
    const object = stage.shownObject();
    if (object) dimensions.measure(object, size);
    stage.refresh();
  }

  function forgetMeasures(): void {
    parts.forget();
    dimensions.forget();
    stage.refresh();
  }

  /** The same place for every model, since all are shown equally large. Only a narrow panel asks for more distance. */
  function lookFromHome(): void {
    stage.look({ from: HOME, at: new Vector3() });
    const object = stage.shownObject();
    const missing = object ? missingDistance(object, stage.camera, panel.clientWidth / panel.clientHeight) : 0;
    if (missing > 0) stage.look({ from: HOME.clone().setLength(HOME.length() + missing), at: new Vector3() });
  }

  /** Answers whether the model is drawn as a wireframe now. */
  function toggleWireframe(): boolean {
    const object = stage.shownObject();
    if (!object) return isWireframe;
    isWireframe = !isWireframe;
    setWireframe(object, isWireframe);
    stage.refreshModel();
    return isWireframe;
  }

  function toggleDimensions(): void {
    dimensions.toggle();
    stage.refresh();
  }

  /** The canvas holds the picture only until the end of the step in which this is called. */
  function takePicture(): HTMLCanvasElement {
    stage.draw();
    return canvas;
  }
}

/** How much further back the camera has to go until the object, with the figures beside it, fits the panel's width. */
function missingDistance(object: Object3D, camera: PerspectiveCamera, aspect: number): number {
  const reach = Math.tan((camera.fov / 2) * (Math.PI / 180)) * aspect * WIDTH_SHARE;
  camera.updateMatrixWorld();
  const corners = cornersOf(new Box3().setFromObject(object)).map((at) => at.applyMatrix4(camera.matrixWorldInverse));
  return reach > 0 ? Math.max(0, ...corners.map(({ x, z }) => Math.abs(x) / reach + z)) : 0;
}
