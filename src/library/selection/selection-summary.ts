import { type AppContext, standBy } from "../../shell/app-context.ts";
import { assetTypeText } from "../../shell/assets/asset-type-text.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { byId, el, setHidden } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { createVirtualList } from "../../shell/lists/virtual-list.ts";
import { grouped } from "../../texts/wording.ts";
import { openAsset } from "../open-asset.ts";

let app: Pick<
  AppContext,
  "getSelectedIds" | "getSortedFiltered" | "getCurrentModelId" | "isRpOpen" | "openDetailById"
> = standBy;
/** The selected asset that the panel shows, or shows first. */
let primaryId: string | null = null;
/** The selection that the panel already follows. */
let followedIds: ReadonlySet<string> = new Set();
let list: ReturnType<typeof createVirtualList<Asset>> | null = null;

export function initSelectionSummary(given: typeof app): void {
  app = given;
  const scroller = byId("selection-summary-list");
  if (!scroller) return;
  const root = el("div");
  scroller.replaceChildren(root);
  list = createVirtualList<Asset>({
    root,
    scroller,
    keyOf: ({ id }) => id,
    draw: summaryRow,
    stampOf: ({ id, name, assetType }) => `${id === primaryId} ${name} ${assetType}`,
  });
}

/** The selected assets that are listed, in the order in which they were selected. */
function selectedModels(): Asset[] {
  const listed = new Map(app.getSortedFiltered().map((asset) => [asset.id, asset]));
  return [...app.getSelectedIds()].flatMap((id) => listed.get(id) ?? []);
}

/**
 * Shows what is selected in the right panel: one asset as itself, several as a summary. It acts on changes only, so
 * that a refresh neither opens a panel that was closed nor takes away an asset that was opened since.
 */
export function syncRightPanelToSelection(): void {
  const selected = app.getSelectedIds();
  if (selected.size === followedIds.size && [...selected].every((id) => followedIds.has(id))) {
    if (selected.size > 1 && app.isRpOpen() && isSummaryShown()) renderSelectionSummary();
    return;
  }
  followedIds = new Set(selected);
  if (selected.size > 0 && !(primaryId && selected.has(primaryId))) primaryId = choosePrimary();
  if (selected.size > 1) {
    showSummary(true);
    return;
  }
  showSummary(false);
  const mayOpen = selected.size === 1 || app.isRpOpen();
  if (mayOpen && primaryId && primaryId !== app.getCurrentModelId()) void openPrimary(primaryId);
}

function choosePrimary(): string | null {
  const selected = app.getSelectedIds();
  const openId = app.getCurrentModelId();
  if (openId && selected.has(openId)) return openId;
  return selectedModels()[0]?.id ?? [...selected][0] ?? null;
}

async function openPrimary(id: string): Promise<void> {
  await openAsset(id, app);
  if (app.getSelectedIds().size > 1) showSummary(true); // more was selected while the asset was read
}

function showSummary(isShown: boolean): void {
  byId("selection-summary-view")?.classList.toggle("active", isShown);
  setHidden("detail-view", isShown);
  if (!isShown) return;
  byId("file-detail-view")?.classList.remove("active");
  byId("app-body")?.classList.add("rp-open");
  renderSelectionSummary();
}

function isSummaryShown(): boolean {
  return byId("selection-summary-view")?.classList.contains("active") ?? false;
}

function renderSelectionSummary(): void {
  const assets = selectedModels();
  const primary = assets.find(({ id }) => id === primaryId) ?? assets[0];
  primaryId = primary?.id ?? primaryId;
  fill("selection-summary-title", translate("selectionSummary.title", app.getSelectedIds().size));
  fill("selection-summary-primary", primary ? translate("selectionSummary.primary", primary.name) : "");
  const fileCount = assets.reduce((sum, { files = [] }) => sum + files.length, 0);
  byId("selection-summary-figures")?.replaceChildren(
    figure(assets.length, translate("selectionSummary.assets")),
    figure(fileCount, translate("selectionSummary.files")),
    figure(countDistinct(assets, typeOf), translate("selectionSummary.types")),
    figure(
      countDistinct(assets, ({ source }) => source || "unknown"),
      translate("selectionSummary.sources"),
    ),
  );
  list?.show(assets);
}

function summaryRow(asset: Asset): HTMLElement {
  const isPrimary = asset.id === primaryId;
  const row = el(
    "button",
    { type: "button", className: "menu-item", title: asset.name, "aria-pressed": isPrimary },
    el("i", { className: "dot" }),
    el("span", { className: "cut", dir: "auto" }, asset.name),
    el("span", { className: "count" }, assetTypeText(typeOf(asset))),
  );
  row.classList.toggle("active", isPrimary);
  row.addEventListener("click", () => {
    primaryId = asset.id;
    renderSelectionSummary();
  });
  return row;
}

function figure(count: number, label: string): HTMLElement {
  return el("div", {}, el("b", {}, grouped(count)), el("span", {}, label));
}

function countDistinct(assets: readonly Asset[], read: (asset: Asset) => string): number {
  return new Set(assets.map(read)).size;
}

function typeOf({ assetType }: Asset): string {
  return assetType || "other";
}

function fill(id: string, text: string): void {
  const element = byId(id);
  if (!element) return;
  element.textContent = text;
  element.title = text;
}
