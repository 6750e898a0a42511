import { apiClient } from "../../shell/api.ts";
import { type AppContext, standBy } from "../../shell/app-context.ts";
import type { Collection } from "../../shell/assets/library-records.ts";
import { errorMessage } from "../../shell/display-values.ts";
import { byId, el } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { closePopup, focusFirstControl, openPopup } from "../../shell/overlays/popup.ts";
import { showToast } from "../../shell/toast.ts";
import { isProject } from "../sidebar/project-tree.ts";

const EDGE_PX = 10;
const GAP_PX = 6;

let app: Pick<AppContext, "getSelectedIds" | "getCollections" | "deselect" | "fetchModels"> = standBy;

export function initMovePopup(given: typeof app): void {
  app = given;
  byId("batch-move-btn")?.addEventListener("click", () => {
    if (byId("move-popup")?.hidden === false) hideMovePopup();
    else if (app.getSelectedIds().size > 0) showMovePopup();
  });
  byId("move-popup-none")?.addEventListener("click", () => void moveSelection(null));
}

/** Lists the projects that the selection can be moved to, at the batch bar's button. */
export function showMovePopup(): void {
  const popup = byId("move-popup");
  const opener = byId("batch-move-btn");
  if (!popup || !opener) return;
  const projects = app.getCollections().filter(isProject);
  byId("move-popup-list")?.replaceChildren(
    ...(projects.length > 0 ? projects.map(projectRow) : [el("p", { className: "menu-head" }, translate("noCols"))]),
  );
  openPopup(popup, { opener, place: () => placeAt(popup, opener) });
  focusFirstControl(popup);
}

export function hideMovePopup(): void {
  closePopup(byId("move-popup"));
}

function projectRow({ id, name, color }: Collection): HTMLElement {
  const dot = el("i", { className: "dot" });
  if (color) dot.style.setProperty("--c", color);
  const row = el(
    "button",
    { type: "button", className: "menu-item", role: "menuitem" },
    dot,
    el("span", { className: "cut", dir: "auto", title: name }, name),
  );
  row.addEventListener("click", () => void moveSelection(id));
  return row;
}

async function moveSelection(collectionId: string | null): Promise<void> {
  hideMovePopup();
  const ids = [...app.getSelectedIds()];
  try {
    await apiClient.post("/api/batch", { action: "move", ids, collectionId });
  } catch (error) {
    showToast(translate("selection.moveFailedPrefix") + errorMessage(error), "error");
    return;
  }
  app.deselect(ids);
  await app.fetchModels();
}

/** Below the button where there is room, else above it. */
function placeAt(popup: HTMLElement, opener: HTMLElement): void {
  const button = opener.getBoundingClientRect();
  const { width, height } = popup.getBoundingClientRect();
  const fitsBelow = button.bottom + height + 8 <= innerHeight;
  const top = fitsBelow ? button.bottom + GAP_PX : Math.max(EDGE_PX, button.top - height - GAP_PX);
  popup.style.left = `${Math.min(innerWidth - width - EDGE_PX, Math.max(EDGE_PX, button.left))}px`;
  popup.style.top = `${top}px`;
}
