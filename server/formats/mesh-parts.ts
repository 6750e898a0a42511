/** A mesh as the page gets it: it makes an indexed geometry of each part, and works out normals and bounds itself. */
export interface MeshPart {
  name: string;
  /** 32-bit floats in base64: x, y and z of each vertex. */
  pos: string;
  /** Unsigned 32-bit integers in base64: three vertices of this part for each triangle, counted from 0. */
  idx: string;
}

/** The same before it is encoded. */
export interface PackedMeshPart {
  name: string;
  positions: Float32Array;
  indices: Uint32Array;
}

/** What the routes that show meshes answer; some add more beside the parts. */
export interface MeshPartsPayload {
  parts: MeshPart[];
}

/** All platforms that we run on keep numbers with their lowest byte first, as the page expects them. */
export function encodeMeshPart({ name, positions, indices }: PackedMeshPart): MeshPart {
  return { name, pos: toBase64(positions), idx: toBase64(indices) };
}

function toBase64(numbers: Float32Array | Uint32Array): string {
  return Buffer.from(numbers.buffer, numbers.byteOffset, numbers.byteLength).toString("base64");
}
