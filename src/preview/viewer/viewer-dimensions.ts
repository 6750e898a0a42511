import { Box3, type Camera, type Object3D } from "three";
import { byId } from "../../shell/element.ts";
import type { Size } from "../mesh-measures.ts";
import type { UpAxis } from "../up-axis.ts";
import { type DimensionBox, drawDimensions } from "./dimension-lines.ts";

/** The lines that show how large a model, or each of its parts, is. */
export function createViewerDimensions(panel: HTMLElement, measuredParts: () => DimensionBox[]) {
  const canvas = byId<HTMLCanvasElement>("dim-overlay");
  let isOn = true;
  let model: DimensionBox | null = null;
  return { measure, forget, toggle, draw };

  /** The size is that in the file, in mm. */
  function measure(object: Object3D, size: Size): void {
    if (size.x === 0 && size.y === 0 && size.z === 0) return;
    for (const axis of ["x", "y", "z"] as const) byId(`dim-${axis}`)?.replaceChildren(size[axis].toFixed(1));
    model = { box: new Box3().setFromObject(object), size, color: null };
  }

  /** The lines go at once: without a model nothing is drawn that would take them away. */
  function forget(): void {
    model = null;
    if (canvas) canvas.hidden = true;
  }

  function toggle(): void {
    isOn = !isOn;
    byId("ctrl-dims-toggle")?.classList.toggle("active", isOn);
  }

  /** After each picture of the scene, so that the lines turn with it. */
  function draw(camera: Camera, up: UpAxis): void {
    if (!canvas) return;
    const parts = measuredParts();
    const boxes = parts.length > 0 || !model ? parts : [model];
    drawDimensions(canvas, isOn ? boxes : [], { camera, width: panel.clientWidth, height: panel.clientHeight, up });
  }
}
