import { type Object3D, PerspectiveCamera, type Vector3 } from "three";
import { OrbitControls } from "three/addons/controls/OrbitControls.js";
import { disposeObject } from "../dispose-scene.ts";
import { createStudio, createStudioRenderer } from "../studio.ts";
import type { UpAxis } from "../up-axis.ts";
import { createDetailLevels } from "./detail-levels.ts";

const CLEAR_COLOR = "#0a0c12";
const DAMPING = 0.07;
/** How long the last picture stays while the next model loads: an empty scene in between would flash. */
const HOLD_MS = 300;

export type ViewerStage = ReturnType<typeof createViewerStage>;

/**
 * The 3D scene of the viewer: shows one object at a time and lets the user turn it. Draws only when there is something
 * new to see. Throws when the device can't draw in 3D.
 */
export function createViewerStage(
  canvas: HTMLCanvasElement,
  panel: HTMLElement,
  onDrawn: (camera: PerspectiveCamera, object: Object3D | null) => void,
) {
  const renderer = createStudioRenderer(canvas, CLEAR_COLOR);
  const studio = createStudio(renderer);
  const camera = new PerspectiveCamera(45, 1, 0.01, 50_000);
  camera.position.set(200, 150, 200);
  const detail = createDetailLevels(renderer.getContext() as WebGL2RenderingContext);
  let controls = createControls("y");
  let object: Object3D | null = null;
  let frame: number | null = null;
  let isStale = true;
  let isTurned = false;
  let heldUntil = 0;
  const panelSize = { width: 0, height: 0 };
  let drawnSize = "";

  new ResizeObserver(measure).observe(panel);
  canvas.addEventListener("webglcontextrestored", refreshModel);
  measure();
  resume();
  return { canvas, camera, shownObject: () => object, show, remove, look, refresh, refreshModel, draw, pause, resume };

  /** Puts the object on the floor, in the place of any other. */
  function show(shown: Object3D, up: UpAxis): void {
    remove();
    object = shown;
    studio.place(shown, up);
    controls.dispose();
    controls = createControls(up);
    heldUntil = 0;
    refreshModel();
  }

  /** Takes the object away and gives its memory back. */
  function remove(): void {
    if (!object) return;
    disposeObject(object);
    object = null;
    studio.hideFloor();
    renderer.renderLists.dispose();
    renderer.info.reset();
    heldUntil = performance.now() + HOLD_MS;
    refresh();
  }

  /** Aims at a point of the scene, from another place or from where the camera is. */
  function look({ at, from = camera.position }: { at: Vector3; from?: Vector3 }): void {
    camera.position.copy(from);
    controls.target.copy(at);
    controls.update();
    isTurned = false;
    refresh();
  }

  /** To be called when something beside the model has changed. */
  function refresh(): void {
    isStale = true;
  }

  /** To be called when the model itself looks different. */
  function refreshModel(): void {
    renderer.shadowMap.needsUpdate = true;
    refresh();
  }

  function pause(): void {
    if (frame !== null) cancelAnimationFrame(frame);
    frame = null;
  }

  function resume(): void {
    frame ??= requestAnimationFrame(drawNext);
  }

  function drawNext(): void {
    frame = requestAnimationFrame(drawNext);
    if (panelSize.width === 0 || panelSize.height === 0) return;
    controls.update();
    const isTurning = isTurned;
    isTurned = false;
    if (object && detail.choose(object, isTurning)) isStale = true;
    const isResized = fitPanel();
    const isHeld = object === null && performance.now() < heldUntil && !isResized;
    if (!isHeld && (isTurning || isStale || isResized)) draw();
  }

  function draw(): void {
    isStale = false;
    // Depth is measured finely only when the range fits the distance.
    const distance = camera.position.length();
    camera.near = distance / 1000;
    camera.far = distance + 1000;
    camera.updateProjectionMatrix();
    renderer.render(studio.scene, camera);
    if (object) detail.followDrawing(object);
    onDrawn(camera, object);
  }

  function measure(): void {
    panelSize.width = panel.clientWidth;
    panelSize.height = panel.clientHeight;
  }

  /** Right before drawing, since it empties the canvas. Also answers a move to another screen. */
  function fitPanel(): boolean {
    const { width, height } = panelSize;
    const size = `${width} ${height} ${devicePixelRatio}`;
    if (size === drawnSize) return false;
    drawnSize = size;
    renderer.setPixelRatio(devicePixelRatio);
    renderer.setSize(width, height, false);
    camera.aspect = width / height;
    return true;
  }

  /** They read the upright axis once only. */
  function createControls(up: UpAxis): OrbitControls {
    camera.up.set(0, up === "y" ? 1 : 0, up === "z" ? 1 : 0);
    const created = new OrbitControls(camera, canvas);
    created.enableDamping = true;
    created.dampingFactor = DAMPING;
    // A turn of the wheel moves the camera at once: the next update knows nothing of it.
    created.addEventListener("change", () => (isTurned = true));
    return created;
  }
}
