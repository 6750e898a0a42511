/** What the server counts in the library for the page. */
export interface LibraryStats {
  total: number;
  printed: number;
  withFiles: number;
  trashCnt: number;
  inboxCnt: number;
  colCount: number;
  sources: { source: string | null; cnt: number }[];
  /** The most frequent ones, as the assets' own lists spell them. */
  tags: { tag: string; cnt: number }[];
  /** By the id of the collection, as are the smart ones. */
  collectionCounts: Record<string, number>;
  smartCounts: Record<string, number>;
  /** The assets added in the last seven days. */
  recentCnt: number;
}

/** The assets that the page's scope and filters select, and their files. */
export interface ScopeSummary {
  assets: number;
  files: number;
}

/** How many assets each value of the four filters would select. */
export interface LibraryFacets {
  assetTypes: FacetValue[];
  fileFormats: FacetValue[];
  fileStates: FacetValue[];
  sources: FacetValue[];
}

export interface FacetValue {
  value: string;
  count: number;
}
