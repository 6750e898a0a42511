import type { Object3D } from "three";
import { apiClient } from "../../shell/api.ts";
import { errorMessage } from "../../shell/display-values.ts";
import { byId, setHidden } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { beginPreview, type CurrentPreview, currentPreview } from "../current-preview.ts";
import { hideImageArea, hidePlaceholder, isImageAreaShown, showPlaceholder } from "../image-area.ts";
import { loadFailureText } from "../load-failure-text.ts";
import { sizeOfMeshes, volumeOfMeshes } from "../mesh-measures.ts";
import { previewFilePath } from "../preview-address.ts";
import { initPrintEstimate, showMaterialEstimate } from "../print-estimate.ts";
import { type MeshFile, prepareToRead } from "../read-meshes.ts";
import { upAxisOf } from "../up-axis.ts";
import { createPreviewTimingProbe } from "./preview-timing.ts";
import { resetSplitButtons, splitThreeMfParts } from "./threemf-split.ts";
import { connectViewer } from "./viewer-app.ts";
import { dispatchViewerHandler } from "./viewer-handlers.ts";
import { type ViewerLoadContext, WHOLE_MODEL } from "./viewer-load.ts";
import type { ViewerScene } from "./viewer-scene.ts";

const importScene = () => import("./viewer-scene.ts");

/** Null until it has been opened, and for ever on a device that can't draw in 3D. */
let scene: ViewerScene | null = null;
let opening: Promise<void> | undefined;
let isLoopPaused = false;
let followModel: (url: string) => void = () => {};
const timing = createPreviewTimingProbe(
  () => performance.now(),
  (record) => console.info("[PlivoraPreviewTiming]", JSON.stringify(record)),
);

/** Binds the viewer's controls. `onModelShown` is told the URL of each file whose model has appeared. */
export function initViewer(app: Parameters<typeof connectViewer>[0], onModelShown = followModel): void {
  connectViewer(app);
  followModel = onModelShown;
  initPrintEstimate();
  onClick("ctrl-reset", () => {
    selectPart(WHOLE_MODEL);
    scene?.lookFromHome();
  });
  onClick("ctrl-wire", () => scene && labelWireframeButton(scene.toggleWireframe()));
  onClick("ctrl-dims-toggle", () => scene?.toggleDimensions());
  onClick("pso-close", () => selectPart(WHOLE_MODEL));
  onClick("pso-split-one", () => split("pso-split-one", scene?.selectedPart()));
  onClick("pso-split-all", () => split("pso-split-all"));
  const select = byId<HTMLSelectElement>("ctrl-parts-select");
  select?.addEventListener("change", () => selectPart(Number(select.value)));
  // The first model then opens nearly as fast as the next ones.
  window.requestIdleCallback?.(() => {
    importScene().catch(() => {}); // whoever opens a model tries once more, and says what is wrong
    prepareToRead();
  });
}

/** Shows a file in the 3D view. Of several calls only the last one counts, and only that one calls back. */
export function loadModelPreview(
  url: string,
  onLoaded: () => void = () => {},
  onError: (error: unknown) => void = () => {},
): void {
  const preview = beginPreview(url);
  timing.begin(preview.generation);
  showMaterialEstimate(null);
  setHidden("ctrl-drag", true);
  void unpackForDragging(preview);
  scene?.remove();
  scene?.forgetMeasures();
  labelWireframeButton(false);
  if (!isImageAreaShown()) showPlaceholder();

  void openScene().then(() => {
    if (currentPreview() === preview) startLoading(url, preview, onLoaded, onError);
  });
}

/** Ends whatever is loading. The shown object stays until it is cleared or replaced. */
export function resetViewer(): void {
  beginPreview(null);
  timing.cancel();
  showMaterialEstimate(null);
  scene?.forgetMeasures();
}

export function clearViewerObject(): void {
  timing.cancel();
  scene?.remove();
}

/** Another view covers the viewer. */
export function pauseViewerLoop(): void {
  isLoopPaused = true;
  scene?.pause();
}

export function resumeViewerLoop(): void {
  isLoopPaused = false;
  scene?.resume();
}

/** Shows one part alone, counted from 0; -1 shows the whole model. */
function selectPart(index: number): void {
  const canSplit = splittablePath() !== null;
  setHidden("pso-split-actions", !canSplit);
  if (canSplit) resetSplitButtons();
  scene?.selectPart(index);
}

/** A canvas with the model as it is seen now, to be read at once; null when there is none. */
export function takeViewerPicture(): HTMLCanvasElement | null {
  return scene?.hasModel() ? scene.takePicture() : null;
}

/** A device that can't draw in 3D stays without a scene; the rest of the page works as before. */
function openScene(): Promise<void> {
  opening ??= createScene().catch((error) => {
    console.warn("[Viewer] WebGL unavailable — 3D preview disabled, library unaffected:", errorMessage(error));
    showPlaceholder(translate("viewer.webglUnavailable"));
  });
  return opening;
}

async function createScene(): Promise<void> {
  const { createViewerScene } = await importScene();
  const canvas = byId<HTMLCanvasElement>("viewer-canvas");
  const panel = byId("viewer-panel");
  if (!canvas || !panel) return;
  scene = createViewerScene(canvas, panel, { onDrawn: timing.submitted, onPick: togglePart });
  if (isLoopPaused) scene.pause();
}

function startLoading(
  url: string,
  preview: CurrentPreview,
  onLoaded: () => void,
  onError: (error: unknown) => void,
): void {
  const fail = (error: unknown) => {
    timing.cancel(preview.generation);
    hideImageArea(); // the file before may still be seen there
    showPlaceholder(scene ? loadFailureText(preview.extension) : translate("viewer.webglUnavailable"));
    onError(error);
  };
  if (!scene) {
    fail(new Error("WebGL unavailable"));
    return;
  }
  const context = createContext(scene, url, preview);
  const { extension, archiveMatch } = preview;
  const { error } = dispatchViewerHandler(extension, url, archiveMatch, context, onLoaded, fail);
  if (error) fail(new Error(error));
}

function createContext(scene: ViewerScene, url: string, preview: CurrentPreview): ViewerLoadContext {
  return {
    isCurrentGen: () => currentPreview() === preview,
    signal: preview.signal,
    fitObject: (meshes) => fitViewerObject(scene.buildBody(meshes)),
    showMaterialEstimate,
    showDimensions: scene.measure,
    hideDimensions: scene.forgetMeasures,
    loadPartsIntoViewer,
    disposeCurrentMesh: scene.remove,
  };

  function loadPartsIntoViewer({ meshes, times }: MeshFile, onLoaded: () => void): void {
    if (meshes.length === 0) throw new Error("no parts");
    const requestReadyMs = timing.elapsed(preview.generation) ?? undefined;
    const start = performance.now();
    const object = scene.buildParts(meshes);
    const built = performance.now();
    fitViewerObject(object);
    scene.showParts(object, meshes);
    if (preview.extension === "3mf") {
      const ownTimes = { requestReadyMs, partsBuildMs: built - start, fitMs: performance.now() - built };
      timing.stages(preview.generation, { ...times, ...ownTimes });
    }
    onLoaded();
    showMaterialEstimate(volumeOfMeshes(meshes));
    if (meshes.length === 1) scene.measure(sizeOfMeshes(meshes));
  }

  function fitViewerObject(object: Object3D): void {
    scene.stand(object, upAxisOf(preview.extension));
    timing.attach(preview.generation, object);
    hidePlaceholder();
    hideImageArea();
    followModel(url);
  }
}

/** A click on the part that stands alone brings the others back. */
function togglePart(index: number): void {
  selectPart(index === scene?.selectedPart() ? WHOLE_MODEL : index);
}

function labelWireframeButton(isWireframe: boolean): void {
  const button = byId("ctrl-wire");
  const label = isWireframe ? "viewer.solidLabel" : "folderView.wireframe";
  if (!button) return;
  button.dataset.i18n = label;
  button.textContent = translate(label);
}

function split(button: "pso-split-one" | "pso-split-all", partIndex?: number): void {
  const path = splittablePath();
  if (path !== null && partIndex !== WHOLE_MODEL) void splitThreeMfParts(button, path, partIndex);
}

/** Only a 3MF file of the library itself can be split. */
function splittablePath(): string | null {
  const { url, extension, archiveMatch } = currentPreview();
  return url !== null && extension === "3mf" && archiveMatch === undefined ? previewFilePath(url) : null;
}

/** A file inside an archive can only be dragged out once it lies somewhere; without that, dragging unpacks it. */
async function unpackForDragging(preview: CurrentPreview): Promise<void> {
  if (preview.archiveMatch === undefined) return;
  const route = `/api/zip-entry/extract?path=${preview.archiveMatch}`;
  const answer = await apiClient.post<{ tempPath?: string }>(route).catch(() => null);
  preview.archiveTempPath = answer?.tempPath ?? null;
}

function onClick(id: string, react: () => void): void {
  byId(id)?.addEventListener("click", react);
}
