import type { AssetFileEntry } from "../../common/asset-file-entry.ts";
import { type AppContext, standBy } from "../shell/app-context.ts";
import type { Asset } from "../shell/assets/library-records.ts";

type DetailApp = Pick<AppContext, "getModels" | "getCurrentModelId">;

/** The rest of the page, as the sections of the detail panel see it. */
export let detailApp: DetailApp = standBy;
/** The record that the panel shows, which the library may not have loaded. */
let heldDetailAsset: Asset | null = null;
let preferredSlicerFile: string | null = null;
type Draw = (asset: Asset) => void;
const sections: Draw[] = [];
const guests: Draw[] = [];

export function connectDetail(app: DetailApp): void {
  detailApp = app;
}

export function holdDetailAsset(asset: Asset | null): void {
  heldDetailAsset = asset;
}

/**
 * The asset as the page knows it best. That is the library's record, which the grid draws, unless it was read just
 * before the last change made here: what is built on that would take the change back.
 */
export function findDetailAsset(id: string | null): Asset | null {
  const loaded = detailApp.getModels().find((asset) => asset.id === id) ?? null;
  const held = heldDetailAsset?.id === id ? heldDetailAsset : null;
  const isOutdated = loaded && held && (loaded.version ?? 0) < (held.version ?? 0);
  return loaded && !isOutdated ? loaded : held;
}

/** Notes what has become of an asset, and answers its record: since it was shown the library may have read it again. */
export function updateAssetRecord(asset: Asset, news: Partial<Asset>): Asset {
  const record = Object.assign(findDetailAsset(asset.id) ?? asset, news);
  if (heldDetailAsset?.id === asset.id) heldDetailAsset = record;
  return record;
}

/** Slicers are offered the file that was previewed last. */
export function preferSlicerFile(localName: string | null): void {
  preferredSlicerFile = localName;
}

export function getPreferredSlicerFile(): string | null {
  return preferredSlicerFile;
}

/** Has a section of the panel drawn anew when the shown asset gets a file. */
export function onFileAdded(draw: Draw): void {
  sections.push(draw);
}

/** Has what other rooms show of the asset in the panel follow when it was changed elsewhere. */
export function onAssetRefreshed(draw: Draw): void {
  guests.push(draw);
}

export function refreshGuests(asset: Asset): void {
  for (const draw of guests) draw(asset);
}

/**
 * Notes a file that an asset has got. It may have taken a while: the file belongs to its own asset, and the panel is
 * only drawn anew when it still shows that one.
 */
export function noteAddedFile(assetId: string, file: AssetFileEntry): void {
  const asset = findDetailAsset(assetId);
  if (!asset) return;
  const files = asset.files ?? [];
  // The library may have been read again meanwhile, and know the file already.
  const known = files.findIndex(({ localName, url }) =>
    localName ? localName === file.localName : Boolean(url) && url === file.url,
  );
  asset.files = known < 0 ? [...files, file] : files.with(known, { ...files[known], ...file });
  if (detailApp.getCurrentModelId() === assetId) for (const draw of sections) draw(asset);
}
