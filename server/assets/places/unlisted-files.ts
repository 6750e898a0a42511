import { existsSync, statSync } from "node:fs";
import { relative } from "node:path";
import type { ModelRow } from "../../db/asset-record.ts";
import { listFiles } from "../../files/folder-entries.ts";
import { isIgnorableImportPath } from "../../files/import-file-filter.ts";
import { type OwnedTarget, ownedPath } from "../../files/owned-path-operations.ts";
import { pathOfPlace } from "./asset-places.ts";

/** As much of an asset as tells whether files came with it that it doesn't list. */
export type ListedAsset = Pick<ModelRow, "source" | "addedAt">;

/** Its packs are kept whole, with licences and pictures, though the asset lists only the models. All others list all files. */
const SOURCE_OF_PACKS = "printables";
/** A pack is unpacked right before its asset is there. */
const UNPACKING_MS = 60_000;
/** Nobody opens a new asset in another program, and saves something, as fast as that. */
export const SOON_MS = 200;

/** Comes and goes by itself. */
const COVER = /^cover\.(png|jpe?g|gif|webp|avif)$/i;
/** What the library hasn't brought to an end there, and the notes and thumbnails of desktops and network disks. */
const LEFTOVER = /(^|[\\/])(\.[^\\/]+\.(part|rollback)|\.directory|@eadir|\.@__thumb)([\\/]|$)/i;

/** Of all places of an asset, those that may go: not a folder in which somebody else has saved something. */
export function spareOthersFiles(places: readonly OwnedTarget[], asset: ListedAsset): OwnedTarget[] {
  const own = new Set(places.filter(({ recursive }) => !recursive).map(pathOfPlace));
  return places.filter((place) => !place.recursive || !holdsOthersFiles(place, own, asset));
}

/**
 * Whether somebody else has put files into an asset's folder, beside its own. Whoever opens a file in another program
 * finds that folder in its dialogs, and saves other projects there, too: nobody else has them.
 */
export function holdsOthersFiles({ root, name }: OwnedTarget, own: ReadonlySet<string>, asset: ListedAsset): boolean {
  const folder = ownedPath(root, name); // never through a link
  if (!existsSync(folder)) return false;
  const paths = listFiles(folder);
  // A Mac's disk lists files under another spelling than the one by which it was given them.
  const there = new Set(paths);
  const respelled = new Set([...own].filter((path) => !there.has(path)).map((path) => path.normalize("NFC")));
  const isOwn = (path: string) => own.has(path) || respelled.has(path.normalize("NFC"));
  const unlisted = paths.filter((path) => !isOwn(path) && !isLeftover(relative(folder, path)));
  if (unlisted.length === 0 || asset.source !== SOURCE_OF_PACKS) return unlisted.length > 0;
  const addedAt = Date.parse(asset.addedAt ?? "");
  const cameAlong = (path: string) => {
    const arrival = arrivalOf(path);
    return arrival > addedAt - UNPACKING_MS && arrival < addedAt + SOON_MS;
  };
  // Where the clock of a network disk is wrong, the asset's own files don't seem to have come with it either.
  return !unlisted.every(cameAlong) || !paths.some((path) => isOwn(path) && cameAlong(path));
}

function isLeftover(name: string): boolean {
  return COVER.test(name) || LEFTOVER.test(name) || isIgnorableImportPath(name);
}

/** A file that was copied or moved there may bear the time at which it was last written elsewhere. */
function arrivalOf(path: string): number {
  const found = statSync(path, { throwIfNoEntry: false });
  return found ? Math.max(found.mtimeMs, found.ctimeMs, found.birthtimeMs) : Number.NaN;
}
