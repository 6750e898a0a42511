import type { MeshFile } from "./mesh-reading/packed-mesh.ts";
import { archiveMatchOf, previewUrlExtension } from "./preview-address.ts";

/** The file that the viewer shows or is loading. */
export interface CurrentPreview {
  /** Each load and each reset of the viewer has a number of its own. */
  readonly generation: number;
  /** Null after a reset. */
  readonly url: string | null;
  readonly extension: string;
  /** For a file inside an archive, its address as it stands in the URL. */
  readonly archiveMatch: string | undefined;
  /** Where a file inside an archive was unpacked, so that it can be dragged to other programs. */
  archiveTempPath: string | null;
  /** The meshes that it reads and then shows, with the address that they come from. */
  reading: { address: string; file: Promise<MeshFile> } | null;
  /** Fires when another preview takes its place. */
  readonly signal: AbortSignal;
}

let ending = new AbortController();
let current = createPreview(null);

export function currentPreview(): CurrentPreview {
  return current;
}

/** Ends the preview before; without a URL none follows. */
export function beginPreview(url: string | null): CurrentPreview {
  ending.abort();
  ending = new AbortController();
  current = createPreview(url, current.generation + 1);
  return current;
}

function createPreview(url: string | null, generation = 0): CurrentPreview {
  const archiveMatch = url === null ? undefined : archiveMatchOf(url);
  const extension = url === null ? "" : previewUrlExtension(url);
  return { generation, url, extension, archiveMatch, archiveTempPath: null, reading: null, signal: ending.signal };
}
