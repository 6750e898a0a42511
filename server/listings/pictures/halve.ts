/** A square picture at half its size: each pixel is the average of four. The bytes are red, green, blue and alpha. */
export function halve(rgba: Uint8ClampedArray, side: number): Uint8ClampedArray {
  const half = new Uint8ClampedArray(rgba.length / 4);
  const row = side * 4;
  let at = 0;
  for (let top = 0; top < rgba.length; top += row * 2) {
    for (let left = top; left < top + row; left += 8) {
      for (let byte = left; byte < left + 4; byte++) {
        half[at++] = (rgba[byte]! + rgba[byte + 4]! + rgba[byte + row]! + rgba[byte + row + 4]!) / 4;
      }
    }
  }
  return half;
}
