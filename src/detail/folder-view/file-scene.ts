import { Box3, type Camera, Vector3 } from "three";
import { cameraPlace } from "../../preview/camera-place.ts";
import { setWireframe } from "../../preview/mesh-object.ts";
import { type DimensionBox, drawDimensions } from "../../preview/viewer/dimension-lines.ts";
import { followPartClicks } from "../../preview/viewer/part-picking.ts";
import { WHOLE_MODEL } from "../../preview/viewer/viewer-load.ts";
import { createViewerStage } from "../../preview/viewer/viewer-stage.ts";
import { el } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { icon } from "../../shell/icon-element.ts";
import { type FileModel, readFileModel } from "./file-model.ts";
import type { FolderItem } from "./folder-items.ts";

const NEAREST = 20;

/** Kept for the next file: a new one takes a moment. */
let scene: ReturnType<typeof createFileScene> | undefined;

/** Shows a model with its dimensions, to be turned and looked at part by part, until the signal fires. */
export async function showFile3dPreview(panel: HTMLElement, item: FolderItem, signal: AbortSignal): Promise<FileModel> {
  const model = await readFileModel(item, signal);
  signal.throwIfAborted();
  scene ??= createFileScene(panel);
  scene.show(model);
  signal.addEventListener("abort", scene.clear);
  return model;
}

function createFileScene(panel: HTMLElement) {
  const canvas = el("canvas", { id: "fdv-canvas" });
  const overlay = el("canvas", { id: "fdv-dim-overlay", "aria-hidden": true });
  const stage = createViewerStage(canvas, panel, drawMeasures);
  stage.pause();
  followPartClicks(canvas, stage.camera, () => model?.parts.map(({ mesh }) => mesh) ?? [], togglePart);
  let model: FileModel | null = null;
  /** Of each part, or of the model as a whole. */
  let boxes: DimensionBox[] = [];
  let selected = WHOLE_MODEL;
  let hasDimensions = true;
  return { show, clear };

  function show(shown: FileModel): void {
    model = shown;
    stage.show(model.object, model.up);
    model.object.updateMatrixWorld(true); // its parts are measured where they stand now
    const measured = model.parts.length > 0 ? model.parts : [{ mesh: model.object, size: model.size, color: null }];
    boxes = measured.map(({ mesh, size, color }) => ({ box: new Box3().setFromObject(mesh), size, color }));
    hasDimensions = true;
    panel.replaceChildren(canvas, overlay, createToolbar(shown));
    selectPart(WHOLE_MODEL);
    stage.resume();
  }

  /** Gives the model's memory back. */
  function clear(): void {
    stage.pause();
    stage.remove();
    model = null;
  }

  function createToolbar({ object }: FileModel): HTMLElement {
    const dimensions = toolButton(translate("folderView.showHideDims"), icon("ruler", 14), () => {
      hasDimensions = !hasDimensions;
      setPressed(dimensions, hasDimensions);
      stage.refresh();
    });
    const name = translate("folderView.wireframe");
    const wireframe = toolButton(name, name, () => {
      const isOn = wireframe.ariaPressed !== "true";
      setPressed(wireframe, isOn);
      setWireframe(object, isOn);
      stage.refreshModel();
    });
    const reset = toolButton(translate("folderView.resetView"), icon("rotate-ccw", 14), () => selectPart(WHOLE_MODEL));
    setPressed(dimensions, true);
    setPressed(wireframe, false);
    return el("div", { id: "fdv-toolbar" }, dimensions, wireframe, reset);
  }

  /** A click on the part that stands alone brings the others back. */
  function togglePart(index: number): void {
    selectPart(index === selected ? WHOLE_MODEL : index);
  }

  function selectPart(index: number): void {
    if (!model) return;
    selected = index;
    for (const [number, { mesh }] of model.parts.entries()) mesh.visible = index === WHOLE_MODEL || index === number;
    stage.refreshModel();
    if (index === WHOLE_MODEL) lookFromHome(model);
    else comeNearer(boxes[index]!.box);
  }

  function lookFromHome({ object, up }: FileModel): void {
    const size = new Box3().setFromObject(object).getSize(new Vector3());
    const view = { fov: stage.camera.fov, aspect: panel.clientWidth / panel.clientHeight };
    stage.look({ at: new Vector3(), from: new Vector3().copy(cameraPlace(size, up, view)) });
  }

  /** Along the line on which the camera stands already. */
  function comeNearer(box: Box3): void {
    const center = box.getCenter(new Vector3());
    const distance = Math.max(1.6 * box.getSize(new Vector3()).length(), NEAREST);
    stage.look({ at: center, from: stage.camera.position.clone().sub(center).setLength(distance).add(center) });
  }

  /** After each picture of the scene, so that the lines turn with it. */
  function drawMeasures(camera: Camera): void {
    if (!model) return;
    const shown = selected === WHOLE_MODEL ? boxes : [boxes[selected]!];
    const { clientWidth: width, clientHeight: height } = panel;
    drawDimensions(overlay, hasDimensions ? shown : [], { camera, width, height, up: model.up, namesAllSides: true });
  }
}

function toolButton(title: string, content: HTMLElement | string, onClick: () => void): HTMLButtonElement {
  const button = el("button", { type: "button", title }, content);
  button.addEventListener("click", onClick);
  return button;
}

function setPressed(button: HTMLButtonElement, isPressed: boolean): void {
  button.classList.toggle("active", isPressed);
  button.setAttribute("aria-pressed", String(isPressed));
}
