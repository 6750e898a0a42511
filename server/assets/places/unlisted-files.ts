import { readdirSync, statSync } from "node:fs";
import { join, relative } from "node:path";
import { isIgnorableImportPath } from "../../files/import-file-filter.ts";

/** Nobody opens a new asset in another program, and saves something, as fast as that. */
export const SOON_MS = 200;
/** The files of an asset may take that long to come in. */
const TOGETHER_MS = 60_000;

/** Comes and goes by itself. */
const COVER = /^cover\.(png|jpe?g|gif|webp|avif)$/i;
/** What the library hasn't brought to an end there, and the notes and thumbnails of desktops and network disks. */
const LEFTOVER = /(^|[\\/])(\.[^\\/]+\.(part|rollback)|\.directory|@eadir|\.@__thumb)([\\/]|$)/i;

/**
 * Whether somebody else has put files into an asset's folder, beside its own. Whoever opens a file in another program
 * finds that folder in its dialogs, and saves other projects there, too: nobody else has them.
 *
 * What isn't listed only counts as the asset's own when it came together with the rest of it, such as the licence in a
 * downloaded pack. In a library that was copied, all files have come later: there it is kept, as it may be anybody's.
 */
export function holdsOthersFiles(folder: string, own: ReadonlySet<string>, addedAt: number): boolean {
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const paths = files.map(({ parentPath, name }) => join(parentPath, name));
  const unlisted = paths.filter((path) => !own.has(path) && !isLeftover(relative(folder, path)));
  if (unlisted.length === 0) return false;
  // The clock of a network disk may be wrong, so its own times have to agree as well.
  const ownArrivals = paths.filter((path) => own.has(path)).map(arrivalOf);
  const first = ownArrivals.reduce((one, other) => Math.min(one, other), addedAt);
  const last = ownArrivals.reduce((one, other) => Math.max(one, other), ownArrivals[0] ?? addedAt);
  const cameTogether = (arrival: number) =>
    arrival >= first - TOGETHER_MS && arrival <= last + TOGETHER_MS && arrival <= addedAt + SOON_MS;
  return !unlisted.map(arrivalOf).every(cameTogether);
}

function isLeftover(name: string): boolean {
  return COVER.test(name) || LEFTOVER.test(name) || isIgnorableImportPath(name);
}

/** A file that was copied or moved there may bear the time at which it was last written elsewhere. */
function arrivalOf(path: string): number {
  const found = statSync(path, { throwIfNoEntry: false });
  return found ? Math.max(found.mtimeMs, found.ctimeMs, found.birthtimeMs) : Number.NaN;
}
