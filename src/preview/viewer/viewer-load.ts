import type { Size } from "../mesh-measures.ts";
import type { MeshFile, PackedMesh } from "../read-meshes.ts";

/** The number that stands for all parts of a model together. */
export const WHOLE_MODEL = -1;

/** What a format may do with the viewer while its file is loading and shown. */
export interface ViewerLoadContext {
  /** False as soon as another load has begun, or the viewer was reset: then nothing may be shown or reported. */
  isCurrentGen(): boolean;
  /** Fires at the same moment. */
  signal: AbortSignal;
  /** Shows the meshes as one body. */
  fitObject(meshes: readonly PackedMesh[]): void;
  /** In mm³; null hides it. */
  showMaterialEstimate(volumeMm3: number | null): void;
  showDimensions(size: Size): void;
  hideDimensions(): void;
  /** Shows the meshes as parts, which can be looked at one by one. */
  loadPartsIntoViewer(file: MeshFile, onLoaded: () => void): void;
  disposeCurrentMesh(): void;
}

/** Starts a preview. Everything that becomes of it is said through the context and the last two arguments. */
export type ViewerLoad = (
  url: string,
  extension: string,
  /** For a file inside an archive, its address as it stands in the URL. */
  archiveMatch: string | undefined,
  context: ViewerLoadContext,
  onLoaded: () => void,
  onError: (error: unknown) => void,
) => void;

export interface ViewerHandler {
  exts: readonly string[];
  load: ViewerLoad;
}
