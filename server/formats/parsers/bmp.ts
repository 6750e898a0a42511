/*
 * Checks the headers of a whole BMP file against its real length, then reports size, colours,
 * density and direction; the pixels themselves are not looked at.
 */
import { dpiFromMetres, hasSoundDimensions, type ImageVerdict, refused } from "./image-verdict.ts";

const SHORTEST_BMP = 54;
const UNCOMPRESSED = [0, 3]; // plain pixels, and pixels whose colours lie at bits of their own

export function parseBmp(bytes: Buffer): ImageVerdict {
  // The length is tested first, since reading at a fixed place behind the end of a buffer throws.
  if (bytes.length < SHORTEST_BMP || bytes.readUInt32LE(14) < 40) {
    return refused("BMP", "bmp_framing", "bmp_framing_invalid");
  }
  const pixels = bytes.readUInt32LE(10);
  const width = bytes.readInt32LE(18);
  // A negative height means that the top row comes first.
  const storedHeight = bytes.readInt32LE(22);
  const height = Math.abs(storedHeight);
  const bitDepth = bytes.readUInt16LE(28);
  // Rows are filled up to multiples of four bytes: two pixels of 24 bits are 48 bits, (48 + 31) /
  // 32 gives 2, so 8 bytes.
  const rowBytes = Math.floor((width * bitDepth + 31) / 32) * 4;
  const isSound =
    bytes.readUInt32LE(2) === bytes.length &&
    pixels >= SHORTEST_BMP &&
    hasSoundDimensions(width, height) &&
    bytes.readUInt16LE(26) === 1 &&
    [1, 4, 8, 16, 24, 32].includes(bitDepth) &&
    UNCOMPRESSED.includes(bytes.readUInt32LE(30)) &&
    pixels + rowBytes * height <= bytes.length;
  if (!isSound) return refused("BMP", "bmp_dib", "bmp_payload_invalid");
  return {
    isAccepted: true,
    format: "BMP",
    method: "bmp_signature_dib",
    parser: "bmp_bounded",
    warnings: [],
    properties: {
      format: "BMP",
      width,
      height,
      bitDepth,
      colorSpace: bitDepth <= 8 ? "indexed" : bitDepth === 24 ? "bgr" : "bgra",
      hasAlpha: bitDepth === 32,
      dpi: { x: dpiFromMetres(bytes.readInt32LE(38)), y: dpiFromMetres(bytes.readInt32LE(42)) },
      orientation: storedHeight < 0 ? "top_down" : "bottom_up",
    },
  };
}
