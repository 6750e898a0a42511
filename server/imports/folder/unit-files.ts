import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { MAX_INLINE_ARCHIVE_INSPECTION_BYTES } from "./cover-choice.ts";
import { extensionOf } from "./folder-inventory.ts";
import type { ThreeMfDescription } from "./threemf-description.ts";

/** A file of a new asset; one that couldn't be read says why. */
export type UnitFileEntry = AssetFileEntry & { size: number; error?: string };

/** The files of a new asset, and what was found in them. */
export interface UnitFiles extends ThreeMfDescription {
  /** As the asset's row names it. */
  folder: string;
  entries: UnitFileEntry[];
  /** Where the unit's first file lies until the asset is stored. */
  firstPath: string;
  /** The file that the asset's preview and analysis are made of. */
  mainPath: string;
  isTooLargeToPreview: boolean;
  /** The name of the cover. */
  cover: string | null;
}

/** Waits while the import is paused; throws when it is to be cancelled. */
export type PassCheckPoint = () => Promise<void>;

/** Making a preview would mean to open what is too large for that. */
export function isTooLargeToPreview(main: UnitFileEntry, members: readonly { size: number }[] | null): boolean {
  const sizes = [main, ...(members ?? [])].map(({ size }) => size);
  return (
    ["3mf", "zip"].includes(extensionOf(main.name)) && sizes.some((size) => size > MAX_INLINE_ARCHIVE_INSPECTION_BYTES)
  );
}
