/** A surface ready for the graphics card. */
export interface ShadedSurface {
  /** x, y and z of each vertex, in millimetres. */
  positions: Float32Array<ArrayBuffer>;
  normals: Float32Array<ArrayBuffer>;
  /** Three vertices for each triangle. */
  indices: Uint32Array<ArrayBuffer>;
}

/** A mesh as the reader hands it over, with every point where it belongs. */
export interface PackedMesh extends ShadedSurface {
  name: string;
  /** The smallest and the largest x, y and z; infinite when there is no point. */
  min: Point;
  max: Point;
  volumeMm3: number;
  /** Of large files, the same surface with less and less detail. */
  coarser: ShadedSurface[];
}

export type Point = [x: number, y: number, z: number];

/** How long each step took in all, over the meshes of one file. */
export interface ReadingTimes {
  decodeMs: number;
  normalsMs: number;
  boundsMs: number;
  volumeMs: number;
}

export interface MeshFile {
  meshes: PackedMesh[];
  times: ReadingTimes;
}

/** A surface before its measures are taken. */
export interface Surface {
  name: string;
  positions: Float32Array;
  /** Without them, three vertices after one another are a triangle. */
  indices?: ArrayLike<number> | null;
  /** As its author wanted them; without them they are worked out. */
  normals?: Float32Array | null;
}
