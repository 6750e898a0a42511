import { type Canvas, createCanvas } from "@napi-rs/canvas";
import { initializeCanvas, readPsd } from "ag-psd";

const MAX_DIM = 10_000;
const LARGE_DOCUMENT_VERSION = 2;

// The reader expects a browser's canvas.
initializeCanvas((width, height) => createCanvas(width, height) as never);

/** Whether the bytes are a Photoshop document of the kind for very large pictures. */
export function isPsb(bytes: Buffer): boolean {
  return (
    bytes.length >= 6 && bytes.toString("latin1", 0, 4) === "8BPS" && bytes.readUInt16BE(4) === LARGE_DOCUMENT_VERSION
  );
}

/** The picture that a Photoshop document holds of all its layers. Every failure's message may be shown to the user. */
export async function psdToPngBuffer(bytes: Buffer): Promise<Buffer> {
  if (isPsb(bytes)) throw new Error("PSB (Photoshop Large Document Format) is not supported — only regular PSD");
  requireDecodable(bytes);
  const { canvas } = readPsd(bytes, { skipLayerImageData: true, skipThumbnail: true });
  if (!canvas) throw new Error("No composite image found in PSD");
  return (canvas as unknown as Canvas).encode("png");
}

/** A short document can declare a picture that fills the memory, so its structure is read alone first. */
function requireDecodable(bytes: Buffer): void {
  const structure = { skipCompositeImageData: true, skipLayerImageData: true, skipThumbnail: true };
  const { width, height, bitsPerChannel = 8 } = readPsd(bytes, structure);
  if (width > MAX_DIM || height > MAX_DIM) {
    throw new Error(`PSD too large to preview (${width}x${height}, limit ${MAX_DIM}px)`);
  }
  if (bitsPerChannel > 8) throw new Error("Only 8-bit PSD is supported");
}
