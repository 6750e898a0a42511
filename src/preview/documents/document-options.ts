/** A file that is shown in an element of the page. */
export interface MediaFile {
  url: string;
  extension: string;
}

export interface DocumentOptions {
  /** Says what is shown. */
  label?: HTMLElement | null;
  /** Without one, the document can't be edited. */
  target: SaveTarget | null;
  /** Fires when something else takes the document's place. */
  signal: AbortSignal;
}

/** The file that an edited document is saved into. */
export interface SaveTarget {
  modelId: string;
  /** Within the downloads folder. */
  relPath: string;
}
