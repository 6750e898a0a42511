/** One file of an asset, as its `files` list keeps it; further keys of a writer are carried through unchanged. */
export interface AssetFileEntry {
  name: string;
  /** Relative to the asset's folder when that is a managed one, else to the downloads folder. */
  localName?: string | null;
  url?: string | null;
  size?: number | null;
  downloaded?: boolean | number;
  addedAt?: string | null;
  /** For a file inside an archive: the archive's path, "::" and the entry's name. */
  archivePath?: string;
  type?: string;
  relativePath?: string;
  sourceRelativePath?: string;
  opaqueArchive?: boolean;
  originalArchive?: boolean;
  role?: string;
  kind?: string;
  mediaId?: string;
  source?: string;
  /** Of a file that came in a product's package. */
  checksum?: { sha256: string; bytes: number };
}
