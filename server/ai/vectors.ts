/** The bytes in which the library keeps a vector: its floats one after the other, in the machine's order. */
export function float32ToBuf(vector: Float32Array): Buffer {
  return Buffer.from(vector.buffer, vector.byteOffset, vector.byteLength);
}

export function bufToFloat32(bytes: Uint8Array): Float32Array {
  return new Float32Array(Uint8Array.from(bytes).buffer); // a piece of a larger buffer may begin at any byte
}

/** How much two vectors point the same way, from -1 to 1; 0 for one without a direction. */
export function cosineSim(a: Float32Array, b: Float32Array): number {
  let dot = 0;
  let squaresOfA = 0;
  let squaresOfB = 0;
  for (let place = 0; place < a.length; place++) {
    dot += a[place]! * b[place]!;
    squaresOfA += a[place]! * a[place]!;
    squaresOfB += b[place]! * b[place]!;
  }
  return dot / (Math.sqrt(squaresOfA) * Math.sqrt(squaresOfB) + 1e-8);
}
