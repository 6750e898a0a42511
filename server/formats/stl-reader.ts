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
}

/** Opens the bytes of a binary STL file, at least the header's. Nothing is checked: callers differ in what they accept. */
export function openBinaryStl(bytes: Uint8Array): BinaryStl {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const triangles = view.getUint32(80, true);
  return { triangles, expectedBytes: STL_HEADER_BYTES + TRIANGLE_BYTES * triangles, readCorners };

  function readCorners(index: number, into: Float32Array | Float64Array, at = 0): void {
    const corners = STL_HEADER_BYTES + TRIANGLE_BYTES * index + 12; // the normal comes first
    for (let place = 0; place < 9; place++) into[at + place] = view.getFloat32(corners + place * 4, true);
  }
}
