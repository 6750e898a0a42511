import { apiClient } from "../../shell/api.ts";
import type { AppContext } from "../../shell/app-context.ts";
import { byId } from "../../shell/element.ts";
import { createPageDialog, disableDuring } from "../../shell/overlays/page-dialog.ts";

const USUAL_COLOR = "#00c270";

/** The small dialog behind the button above the sidebar's projects. */
export function bindNewProjectDialog({ fetchModels }: Pick<AppContext, "fetchModels">): void {
  const overlay = byId("col-modal-overlay");
  const name = byId<HTMLInputElement>("col-name-input");
  const color = byId<HTMLInputElement>("col-color-input");
  const create = byId<HTMLButtonElement>("col-create-btn");
  if (!overlay || !name || !color || !create) return;
  const dialog = createPageDialog(overlay);

  byId("sidebar-add-col-btn")?.addEventListener("click", () => {
    name.value = "";
    color.value = USUAL_COLOR;
    dialog.open(name);
  });
  byId("col-cancel-btn")?.addEventListener("click", dialog.close);
  byId("col-modal")?.addEventListener("submit", (event) => {
    event.preventDefault();
    if (name.value.trim()) void disableDuring(create, createProject);
    else name.focus();
  });

  async function createProject() {
    const close = dialog.closeLater();
    await apiClient.post("/api/collections", { name: name!.value.trim(), color: color!.value });
    close();
    await fetchModels();
  }
}
