/*
 * Builds the menu of one asset and carries out what its entries ask for. Opening it notes the
 * asset's id, looks the asset up among the loaded ones and joins the library, colour, file, delete
 * and plug-in entries into one list for the generic menu. Most actions go to the app context
 * handed over at the start; favourites and colours are sent to the server from here, and the page
 * is then brought up to date.
 */
import { apiClient } from "../../shell/api.ts";
import { type AppContext, standBy } from "../../shell/app-context.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { desktopBridge, isOfferedHere } from "../../shell/desktop-bridge.ts";
import { errorMessage } from "../../shell/display-values.ts";
import { translate } from "../../shell/i18n.ts";
import { showToast } from "../../shell/toast.ts";
import { initGridRubberBand } from "../grid/render-library.ts";
import { colorLabelRow } from "../marks/color-row.ts";
import { openAsset } from "../open-asset.ts";
import { showMovePopup } from "../selection/move-popup.ts";
import { type ContextMenuItem, closeContextMenu, menuEntry, showContextMenu } from "./generic-ctx-menu.ts";
import { pluginMenuItems } from "./plugin-menu-items.ts";

type Given = Pick<
  AppContext,
  | "getModels"
  | "sortedFiltered"
  | "getSelectedIds"
  | "toggleSelection"
  | "renderLibrary"
  | "fetchModels"
  | "openDetailById"
  | "deleteModel"
  | "canOpenInSlicer"
  | "openSlicerPopup"
  | "hasDefaultSlicer"
  | "analyzeCtxModel"
  | "ungroupCtxModel"
  | "exportAssetsToComputer"
>;
/**
 * Stand-by functions until `initCtxMenu` hands over the real ones.
 */
let app: Given = standBy;
let targetId: string | null = null;

export function initCtxMenu(given: Given): void {
  app = given;
  initGridRubberBand();
}

/** The asset whose menu was opened last. It outlives the menu, since entries act on it after the menu has closed. */
export function getCtxTargetId(): string | null {
  return targetId;
}

/** Shows what can be done with a loaded asset; with the button that asked for it, the focus goes into the menu. */
export function openCardContextMenu(event: MouseEvent, id: string, opener?: HTMLElement): void {
  // Noted before the lookup, so an asset that isn't loaded becomes the target too, although no
  // menu opens for it.
  targetId = id;
  const asset = app.getModels().find((candidate) => candidate.id === id);
  if (!asset) return;
  // Asked for at each opening, so a plug-in that registered since the last one is included.
  const pluginItems = pluginMenuItems(id);
  const items = [
    ...libraryItems(asset),
    { custom: colorLabelRow(asset.colorLabel, (key) => void chooseColor(id, key)) },
    ...fileItems(asset, opener ?? event),
    "separator" as const,
    { ...menuEntry("trash", translate("ctxMenu.deleteLabel"), () => app.deleteModel(id, asset.name)), danger: true },
    ...(pluginItems.length > 0 ? ["separator" as const, ...pluginItems] : []),
  ];
  showContextMenu(event, items, opener);
}

/**
 * Whether the asset is selected is read once, when the menu opens, and decides both the wording
 * and what moving does. With two others selected, moving an unselected asset adds it and moves all
 * three.
 */
function libraryItems(asset: Asset): ContextMenuItem[] {
  const { id, name, isFavorite } = asset;
  const isSelected = app.getSelectedIds().has(id);
  const toggle = () => app.toggleSelection(id);
  return [
    menuEntry("folder-open", translate("ctxMenu.openLabel"), () => openAsset(id, app)),
    isSelected
      ? menuEntry("square", translate("ctxMenu.deselectLabel"), toggle)
      : menuEntry("square-check", translate("ctxMenu.selectLabel"), toggle),
    menuEntry("package", translate("ctxMenu.moveLabel"), () => {
      if (!isSelected) toggle(); // what is moved is the selection
      showMovePopup();
    }),
    ...(isOfferedHere("chooseExportDirectory")
      ? [
          menuEntry("download", translate("export.toComputer"), () =>
            app.exportAssetsToComputer([asset], "asset", name),
          ),
        ]
      : []),
    menuEntry("star", translate(isFavorite ? "card.unfavorite" : "card.favorite"), () => setFavorite(id, !isFavorite)),
  ];
}

/** What needs a kit, the desktop, a slicer or a mesh is offered only where there is one. */
function fileItems(asset: Asset, place: HTMLElement | MouseEvent): ContextMenuItem[] {
  const { id, groupId, files = [] } = asset;
  // Only files that are downloaded and have a local name count; of several, the first is the one
  // shown in its folder.
  const localNames = files.flatMap((file) => (file.downloaded && file.localName ? [file.localName] : []));
  const chooseSlicer = translate(app.hasDefaultSlicer() ? "slicer.changeDefault" : "html.slicerPopupTitle");
  const items: ContextMenuItem[] = [];
  if (groupId) items.push(menuEntry("ungroup", translate("ctxMenu.ungroupLabel"), () => app.ungroupCtxModel()));
  if (desktopBridge()?.isDesktop && localNames[0]) {
    items.push(menuEntry("folder-open", translate("export.openFolder"), () => showInFolder(id, localNames[0]!)));
  }
  if (app.canOpenInSlicer(asset)) {
    items.push(
      menuEntry("scissors", translate("ctxMenu.slicerLabel"), () => app.openSlicerPopup(asset, place)),
      menuEntry("settings", chooseSlicer, () => app.openSlicerPopup(asset, place, undefined, true)),
    );
  }
  // Any one file is enough. A file without a local name is tested as an empty text and doesn't
  // match.
  if (files.some(({ localName }) => /\.stl$/i.test(localName ?? ""))) {
    // No id is passed on; the action can ask `getCtxTargetId`, which still answers once the menu
    // has closed.
    items.push(menuEntry("ruler", translate("ctxMenu.analyzeLabel"), () => app.analyzeCtxModel()));
  }
  return items;
}

/**
 * The list is read again rather than patched in place. Both requests share one catch, so a failure
 * of either ends in the same message.
 */
async function setFavorite(id: string, isFavorite: boolean): Promise<void> {
  try {
    await apiClient.patch(addressOf(id), { isFavorite });
    await app.fetchModels();
  } catch (error) {
    showToast(translate("modelActions.failedPrefix") + errorMessage(error), "error");
  }
}

async function showInFolder(assetId: string, localName: string): Promise<void> {
  try {
    const failure = await desktopBridge()?.showItemInFolder({ assetId, localName });
    // The desktop may report a failure as a value instead of throwing; throwing it here leads both
    // to one message. Without a bridge the answer is undefined, which passes as no failure.
    if (failure?.ok === false) throw new Error(failure.error);
  } catch (error) {
    showToast(translate("modelActions.openFailedPrefix") + errorMessage(error), "error");
  }
}

/**
 * The colour row is a custom item, and the generic menu closes itself only for entries that it
 * draws, so the closing is done here. A null key takes the mark off.
 */
async function chooseColor(id: string, key: string | null): Promise<void> {
  closeContextMenu();
  await applyCardColorLabel(id, key);
}

/** Marks an asset with a colour; the cards show it without reading the library again. */
async function applyCardColorLabel(id: string, colorLabel: string | null): Promise<void> {
  // The server comes first: if it refuses, the lines below don't run and the records keep their
  // colour.
  await apiClient.patch(addressOf(id), { colorLabel });
  // Search results are records of their own.
  for (const asset of [...app.getModels(), ...app.sortedFiltered()]) {
    // Changed in place, since drawing the library reads these records again. An asset that is in
    // both lists is simply set twice.
    if (asset.id === id) asset.colorLabel = colorLabel;
  }
  app.renderLibrary();
}

/**
 * Encoding keeps an id in one part of the path: "a/b" becomes "a%2Fb".
 */
function addressOf(id: string): string {
  return `/api/models/${encodeURIComponent(id)}`;
}
