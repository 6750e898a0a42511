import type { Asset } from "../shell/assets/library-records.ts";

/** Whatever a plug-in adds to the page bears its id, by which it is taken away again. */
interface OfPlugin {
  pluginId: string;
}

export interface ToolbarButton extends OfPlugin {
  label?: string;
  tooltip?: string;
  onClick(): unknown;
}

/** A button in the head of the detail panel. */
export interface DetailAction extends OfPlugin {
  label?: string;
  icon?: string;
  tooltip?: string;
  /** Without it the button is there for every asset. */
  isVisible?(asset: Asset | null): unknown;
  onClick(asset: Asset | null, button: HTMLElement): unknown;
}

/** An entry in the menu of every asset. */
export interface ContextMenuItem extends OfPlugin {
  label: string;
  /** The name of an icon, a drawing in SVG, or a character. */
  icon?: string;
  handler(target: { modelId: string }): unknown;
}

export interface PluginFileType extends OfPlugin {
  /** With its dot. */
  extension: string;
  label?: string;
  mimeType?: string;
  assetType?: string;
}
