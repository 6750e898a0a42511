import type { PluginFileType } from "../plugins/page-entries.ts";
import { apiClient } from "../shell/api.ts";
import { assetTypeText } from "../shell/assets/asset-type-text.ts";
import { previewable3dExtensions } from "../shell/assets/format-registry.ts";
import { byId, el } from "../shell/element.ts";
import { onLanguageChanged, translate } from "../shell/i18n.ts";
import { onCategorySelected } from "./settings-window.ts";

interface AssetTypeRow {
  type: string;
  extensions: string[];
  /** Assets that aren't in the trash. */
  count: number;
}

/** Once they are there, the types are never asked for again. */
let types: AssetTypeRow[] | null = null;
let isAsked = false;

/** Lists the asset types when their pane is opened for the first time. */
export function initAssetTypesPanel(): void {
  onCategorySelected("assetTypes", () => void loadAssetTypes());
  onLanguageChanged(() => types && renderAssetTypes(types));
  const pane = byId("asset-types-list")?.parentElement;
  if (pane) pane.tabIndex = 0; // it holds no control, and the keyboard has to scroll it too
}

async function loadAssetTypes(): Promise<void> {
  if (isAsked) return;
  isAsked = true;
  show(el("p", { className: "hint" }, translate("common.loading")));
  try {
    const answer = await apiClient.get<{ types?: AssetTypeRow[] }>("/api/asset-types");
    types = answer.types ?? [];
    renderAssetTypes(types);
  } catch {
    isAsked = false; // the next visit tries again
    show(el("p", { className: "tone-danger" }, translate("settingsWindow.agentTools.loadFailed")));
  }
}

function renderAssetTypes(rows: readonly AssetTypeRow[]): void {
  show(...rows.map(createTypeRow));
}

function createTypeRow({ type, extensions, count }: AssetTypeRow): HTMLElement {
  const is3d = type === "3d_model";
  const added = [...(window.__qvFileTypeRegistry?.values() ?? [])].filter(
    ({ assetType }) => (assetType || "other") === type,
  );
  return el(
    "section",
    { className: "type-row" },
    el(
      "div",
      { className: "row" },
      el("h3", {}, assetTypeText(type)),
      el("span", { className: "hint num" }, translate("settingsWindow.assetTypes.countSuffix", count)),
    ),
    el(
      "div",
      { className: "chips" },
      ...extensions.map((extension) => extensionChip(extension, is3d && !previewable3dExtensions.has(extension))),
      ...added.map(pluginChip),
    ),
    is3d &&
      el(
        "p",
        { className: "hint" },
        translate("settingsWindow.assetTypes.previewNote", previewable3dExtensions.size, extensions.length),
      ),
  );
}

function extensionChip(extension: string, isDimmed: boolean): HTMLElement {
  return el("span", { className: isDimmed ? "chip dimmed" : "chip" }, `.${extension}`);
}

function pluginChip({ extension, pluginId }: PluginFileType): HTMLElement {
  const title = translate("settingsWindow.assetTypes.registeredBy", pluginId);
  return el("span", { className: "chip plugin", title }, `.${String(extension).replace(/^\./, "")}`);
}

function show(...content: HTMLElement[]): void {
  byId("asset-types-list")?.replaceChildren(...content);
}
