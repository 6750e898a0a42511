import sharp from "sharp";
import { FloatType } from "three";
import { EXRLoader } from "three/addons/loaders/EXRLoader.js";

const MAX_DIM = 10_000;
const GAMMA = 1 / 2.2;

/** An OpenEXR picture as PNG. What is brighter than a display can show gets its full brightness. */
export async function exrToPngBuffer(bytes: Buffer): Promise<Buffer> {
  requireDecodable(bytes);
  const { width, height, data } = new EXRLoader().setDataType(FloatType).parse(new Uint8Array(bytes).buffer);
  if (!width || !height || !data?.length) throw new Error("No image data found in EXR");
  const rgba = toDisplay(data as Float32Array);
  // The decoder's first row is the lowest one.
  return sharp(rgba, { raw: { width, height, channels: 4 } })
    .flip()
    .png()
    .toBuffer();
}

function toDisplay(values: Float32Array): Uint8ClampedArray {
  const bytes = new Uint8ClampedArray(values.length); // it rounds, keeps to 0 to 255, and takes what is no number for 0
  for (let at = 0; at < values.length; at++) {
    const value = values[at]!;
    const isAlpha = at % 4 === 3;
    bytes[at] = 255 * (isAlpha ? value : Math.max(0, value) ** GAMMA);
  }
  return bytes;
}

/** The name and the type of the header's field for the picture's size. */
const SIZE_FIELD = "dataWindow\0box2i\0";

/**
 * A short file can declare a picture that fills the memory, so the size is looked up before anything is decoded. Whatever
 * the decoder might take for it counts.
 */
function requireDecodable(bytes: Buffer): void {
  for (let at = bytes.indexOf(SIZE_FIELD); at >= 0; at = bytes.indexOf(SIZE_FIELD, at + 1)) {
    const box = at + SIZE_FIELD.length + 4; // left, top, right and bottom follow the field's length
    const width = bytes.readInt32LE(box + 8) - bytes.readInt32LE(box) + 1;
    const height = bytes.readInt32LE(box + 12) - bytes.readInt32LE(box + 4) + 1;
    if (width > MAX_DIM || height > MAX_DIM) {
      throw new Error(`EXR too large to preview (${width}x${height}, limit ${MAX_DIM}px)`);
    }
  }
}
