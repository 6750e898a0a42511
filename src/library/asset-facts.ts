import type { AssetFileEntry } from "../../common/asset-file-entry.ts";
import type { Asset, Dimensions } from "../shell/assets/library-records.ts";
import { translate } from "../shell/i18n.ts";

const SECONDS_PER_MINUTE = 60;
/** Smaller volumes would lose too much without a decimal. */
const WHOLE_FROM_CM3 = 10;

/** Values that the analysis found; anything may be missing. */
type Properties = Readonly<Record<string, unknown>>;

/** What a card says about a file of each type. */
const ATTRIBUTES: Readonly<Record<string, (properties: Properties) => (string | null)[]>> = {
  image: ({ width, height, format }) => [sizeText(width, height), format ? String(format) : null],
  video: ({ duration, width, height, fps }) => [
    duration ? durationText(duration) : null,
    sizeText(width, height),
    fps ? `${Number(Number(fps).toFixed(2))}fps` : null,
  ],
  audio: ({ duration, sampleRate }) => [
    duration ? durationText(duration) : null,
    sampleRate ? `${(Number(sampleRate) / 1000).toFixed(1)}kHz` : null,
  ],
  document: ({ pages, words, lines }) => [
    pages ? translate("productPreview.unitPages", Number(pages)) : null,
    words ? translate("productPreview.unitWords", Number(words)) : null,
    lines ? translate("renderLibrary.unitLines", Number(lines)) : null,
  ],
};

/** The facts that matter for an asset's type, such as a video's length; none before its analysis. */
export function assetAttributeBadge({ assetType = "", properties }: Asset): string[] {
  if (!properties || !Object.hasOwn(ATTRIBUTES, assetType)) return [];
  return ATTRIBUTES[assetType]!(properties).filter((text) => text !== null);
}

/** Width, depth and height with the volume; null for what has none. */
export function dimensionsText(asset: Asset): string | null {
  const found = asset.properties?.dimensions;
  if (typeof found === "string") return null; // a product's are a text of its own
  // The asset's own come first: a model that is measured anew keeps the properties that it came in with.
  const size = asset.dimensions ?? (found as Partial<Dimensions> | null | undefined);
  if (!size) return null;
  const { x, y, z } = size;
  const volume = Number(asset.volumeCm3 || asset.properties?.volumeCm3 || 0);
  const sides = [x, y, z].map((side) => Number(side ?? 0).toFixed(0)).join("×");
  return volume > 0 ? `${sides} mm · ${volume.toFixed(volume < WHOLE_FROM_CM3 ? 1 : 0)} cm³` : `${sides} mm`;
}

export function downloadedFiles({ files }: Asset): AssetFileEntry[] {
  return files?.filter((file) => file.downloaded) ?? [];
}

/** Minutes and seconds, as in 3:05. */
export function durationText(duration: unknown): string {
  const seconds = Math.round(Number(duration));
  return `${Math.floor(seconds / SECONDS_PER_MINUTE)}:${String(seconds % SECONDS_PER_MINUTE).padStart(2, "0")}`;
}

function sizeText(width: unknown, height: unknown): string | null {
  return width && height ? `${width}×${height}` : null;
}
