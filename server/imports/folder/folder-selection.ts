import type { CatalogRecord } from "../import-dedup-policy.ts";

/** Folders that the user has chosen together. They are looked at one after another, but come in as one import. */
export interface FolderSelection {
  id: string | null;
  /** The assets that the folders so far would make. */
  planned: CatalogRecord[];
  /** The number of units in them. */
  units: number;
}

/** Nobody goes on with an earlier selection once another has begun. */
let latest: FolderSelection | null = null;

/** Answers the selection with what is known of it. A folder without one stands alone. */
export function openFolderSelection(id: string | null): FolderSelection {
  if (id !== null && latest?.id === id) return latest;
  const selection: FolderSelection = { id, planned: [], units: 0 };
  if (id !== null) latest = selection;
  return selection;
}
