/*
 * Keeps the shown model's parts and the selected index, and brings the meshes, the select list,
 * the part card, the material estimate and the camera in line with that choice. `show` fills the
 * list from the built object and its packed meshes; `select` then works on it, and `measured`
 * reads the same list and choice for the dimension lines. `forget` empties the list, after which
 * `select` changes no more than the index and the list's value.
 */
import { Box3, type Mesh, type Object3D, Vector3 } from "three";
import { byId, el, setHidden } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { type Size, sizeOfMeshes } from "../mesh-measures.ts";
import { PART_COLORS } from "../mesh-object.ts";
import { showMaterialEstimate } from "../print-estimate.ts";
import type { PackedMesh } from "../read-meshes.ts";
import type { DimensionBox } from "./dimension-lines.ts";
import { WHOLE_MODEL } from "./viewer-load.ts";
import type { ViewerStage } from "./viewer-stage.ts";

/**
 * In scene units: keeps the camera from moving right up to a tiny part.
 */
const NEAREST = 60;

interface ModelPart {
  mesh: Object3D;
  name: string;
  color: string;
  volumeMm3: number;
  mmSize: Size;
  sceneBBox: Box3;
}

/** The parts of the model that stands on the stage, which can be looked at one by one. */
export function createViewerParts(stage: ViewerStage) {
  let parts: ModelPart[] = [];
  let selected = WHOLE_MODEL;
  return {
    show,
    forget,
    select,
    selected: () => selected,
    meshes: () => parts.map(({ mesh }) => mesh as Mesh),
    measured,
  };

  /** The object's children are the meshes in their order. */
  function show(object: Object3D, meshes: readonly PackedMesh[]): void {
    // `setFromObject` below updates a mesh and what hangs under it, but not its parents. Without
    // this step the boxes could miss where the object was placed.
    object.updateMatrixWorld(true);
    parts = meshes.map((packed, index) => {
      const mesh = object.children[index]!;
      const { name, volumeMm3 } = packed;
      const color = PART_COLORS[index % PART_COLORS.length]!;
      return {
        mesh,
        name,
        color,
        volumeMm3,
        mmSize: sizeOfMeshes([packed]),
        sceneBBox: new Box3().setFromObject(mesh),
      };
    });
    fillSelect(parts);
  }

  function forget(): void {
    parts = [];
    selected = WHOLE_MODEL;
    fillSelect(parts);
    setHidden("part-select-overlay", true);
  }

  /** What is to be measured: the selected part, or each of them. */
  function measured(): DimensionBox[] {
    // Index 2 gives `slice(2, 3)`, one part; an index past the end gives an empty list instead of
    // a hole.
    const shown = selected === WHOLE_MODEL ? parts : parts.slice(selected, selected + 1);
    return shown.map(({ sceneBBox, mmSize, color }) => ({ box: sceneBBox, size: mmSize, color }));
  }

  function select(index: number): void {
    selected = index;
    const list = byId<HTMLSelectElement>("ctrl-parts-select");
    if (list) list.value = String(index);
    if (parts.length === 0) return;
    const part = parts[index];
    // `WHOLE_MODEL` finds no part, and then all meshes become visible again.
    for (const { mesh } of parts) mesh.visible = !part || mesh === part.mesh;
    stage.refreshModel();
    showPartCard(part, index, parts.length);
    if (part) {
      showMaterialEstimate(part.volumeMm3, (volume) => translate("viewer.partVolume", volume));
      comeNearer(part);
    } else {
      const volumeMm3 = parts.reduce((sum, one) => sum + one.volumeMm3, 0);
      showMaterialEstimate(volumeMm3, (volume) => translate("viewer.totalVolume", volume, parts.length));
      stage.look({ at: new Vector3() });
    }
  }

  /** Along the line on which the camera stands already. */
  function comeNearer({ sceneBBox }: ModelPart): void {
    const { x, y, z } = sceneBBox.getSize(new Vector3());
    const center = sceneBBox.getCenter(new Vector3());
    const narrowness = Math.min(1, stage.camera.aspect); // a narrow panel would cut off its sides
    // A part 50 long asks for 90; in a panel half as wide as high that becomes 180. One 10 long
    // would ask for 18 and gets 60.
    const distance = Math.max(1.8 * Math.max(x, y, z), NEAREST) / narrowness;
    stage.look({ at: center, from: stage.camera.position.clone().sub(center).setLength(distance).add(center) });
  }
}

function showPartCard(part: ModelPart | undefined, index: number, count: number): void {
  const card = byId("part-select-overlay");
  if (card) card.hidden = !part;
  if (!part) return;
  const { x, y, z } = part.mmSize;
  // The two added hex digits are the alpha, 136 of 255, so the colour has to be in the form
  // #rrggbb.
  card?.style.setProperty("border-color", `${part.color}88`);
  byId("pso-name")?.replaceChildren(part.name || translate("viewer.partFallbackName", index + 1));
  byId("pso-count")?.replaceChildren(`${index + 1} / ${count}`);
  byId("pso-dims")?.replaceChildren(`${[x, y, z].map((mm) => mm.toFixed(1)).join(" × ")} mm`);
}

function fillSelect(parts: readonly ModelPart[]): void {
  const select = byId<HTMLSelectElement>("ctrl-parts-select");
  if (!select) return;
  const names = parts.map(({ name }, index) => `${index + 1}. ${name || translate("viewer.unnamedPart")}`);
  // The whole model comes first, so a refilled list stands on it.
  select.replaceChildren(
    el("option", { value: String(WHOLE_MODEL), "data-i18n": "viewer.showWhole" }, translate("viewer.showWhole")),
    ...names.map((name, index) => el("option", { value: String(index) }, name)),
  );
  select.hidden = parts.length < 2;
}
