/** The shortest binary STL file: 80 bytes for any text and the number of triangles. */
export const STL_HEADER_BYTES = 84;
export const TRIANGLE_BYTES = 50;

export interface BinaryStl {
  /** What the header says; the bytes may hold fewer or more. */
  triangles: number;
  /** How long a file of so many triangles is. */
  expectedBytes: number;
  /** Puts the three corners of a triangle, x y z each, into a list of numbers. */
  readCorners(index: number, into: Float32Array | Float64Array, at?: number): void;
  /** The same for the direction that the file gives a triangle; many programs leave it at zero. */
  readNormal(index: number, into: Float32Array | Float64Array, at?: number): void;
}

/** Opens the bytes of a binary STL file, at least the header's. Nothing is checked: callers differ in what they accept. */
export function openBinaryStl(bytes: Uint8Array): BinaryStl {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const triangles = view.getUint32(80, true);
  return { triangles, expectedBytes: STL_HEADER_BYTES + TRIANGLE_BYTES * triangles, readCorners, readNormal };

  function readCorners(index: number, into: Float32Array | Float64Array, at = 0): void {
    const corners = STL_HEADER_BYTES + TRIANGLE_BYTES * index + 12; // the normal comes first
    for (let place = 0; place < 9; place++) into[at + place] = view.getFloat32(corners + place * 4, true);
  }

  function readNormal(index: number, into: Float32Array | Float64Array, at = 0): void {
    const normal = STL_HEADER_BYTES + TRIANGLE_BYTES * index;
    for (let place = 0; place < 3; place++) into[at + place] = view.getFloat32(normal + place * 4, true);
  }
}

/** The corners of all triangles, nine numbers each. */
export function readPositions({ triangles, readCorners }: Pick<BinaryStl, "triangles" | "readCorners">): Float32Array {
  const positions = new Float32Array(triangles * 9);
  for (let index = 0; index < triangles; index++) readCorners(index, positions, index * 9);
  return positions;
}
