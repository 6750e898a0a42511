import { isProject } from "../../library/sidebar/project-tree.ts";
import type { AppContext } from "../../shell/app-context.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { errorMessage } from "../../shell/display-values.ts";
import { byId, el } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { libraryStore } from "../../shell/store.ts";
import { showToast } from "../../shell/toast.ts";
import { detailApp, findDetailAsset } from "../shown-asset.ts";
import { changeAsset } from "./asset-changes.ts";

let getCollections: AppContext["getCollections"] = () => [];

export function bindCollectionSelect(app: Pick<AppContext, "getCollections" | "renderSidebar">): void {
  getCollections = app.getCollections;
  const select = byId<HTMLSelectElement>("model-collection-select");
  select?.addEventListener("change", () => {
    const asset = findDetailAsset(detailApp.getCurrentModelId());
    if (asset) void moveToCollection(asset, select.value || null, app.renderSidebar);
  });
  libraryStore.on("collections:changed", () => {
    const asset = findDetailAsset(detailApp.getCurrentModelId());
    if (asset) refreshCollectionSelect(asset);
  });
}

export function refreshCollectionSelect(asset: Asset): void {
  if (document.activeElement !== byId("model-collection-select")) renderCollectionSelect(asset); // the user may be choosing
}

export function renderCollectionSelect(asset: Asset): void {
  const select = byId<HTMLSelectElement>("model-collection-select");
  if (!select) return;
  const projects = getCollections().filter(isProject);
  select.replaceChildren(
    el("option", { value: "" }, translate("detail.uncategorized")),
    ...projects.map(({ id, name }) => el("option", { value: id, selected: id === asset.collectionId }, name)),
  );
}

async function moveToCollection(asset: Asset, collectionId: string | null, renderSidebar: () => void): Promise<void> {
  try {
    await changeAsset(asset, () => ({ collectionId }));
  } catch (error) {
    showToast(errorMessage(error), "error");
    if (detailApp.getCurrentModelId() === asset.id) renderCollectionSelect(findDetailAsset(asset.id) ?? asset);
    return;
  }
  renderSidebar();
}
