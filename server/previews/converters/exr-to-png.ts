import sharp from "sharp";
import { FloatType } from "three";
import { EXRLoader } from "three/addons/loaders/EXRLoader.js";
import { readExrFields } from "./exr-header.ts";

const MAX_DIM = 10_000;
const GAMMA = 1 / 2.2;
/** The decoder looks for the ends of names that a damaged picture lacks, and would never stop without these zeros. */
const PADDING_BYTES = 65_536;

/** An OpenEXR picture as PNG. What is brighter than a display can show gets its full brightness. */
export async function exrToPngBuffer(bytes: Buffer): Promise<Buffer> {
  requireDecodable(bytes);
  const file = new Uint8Array(bytes.length + PADDING_BYTES);
  file.set(bytes);
  const { width, height, data } = new EXRLoader().setDataType(FloatType).parse(file.buffer);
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

/** A short file can declare a picture that fills the memory, so its size is looked up before anything is decoded. */
function requireDecodable(bytes: Buffer): void {
  const windows = readExrFields(bytes).filter(({ name, type }) => name === "dataWindow" && type === "box2i");
  if (windows.length === 0) throw new Error("No image data found in EXR");
  for (const { start } of windows) {
    const [left, top, right, bottom] = [0, 4, 8, 12].map((at) => bytes.readInt32LE(start + at));
    const width = right! - left! + 1;
    const height = bottom! - top! + 1;
    if (width > MAX_DIM || height > MAX_DIM) {
      throw new Error(`EXR too large to preview (${width}x${height}, limit ${MAX_DIM}px)`);
    }
  }
}
