/*
 * Checks the header of a PNG at its fixed offsets and then steps from chunk to chunk to the end,
 * without unpacking pixels or comparing checksums. parsePng refuses a bad header before readChunks
 * starts; that walk brings back the density, whether there is image data, and where the closing
 * chunk ends. The eight signature bytes are skipped here, as pickParser has already compared them.
 */
import { type Density, dpiFromMetres, hasSoundDimensions, type ImageVerdict, refused } from "./image-verdict.ts";

/** The colour types with the bit depths that each may have. */
const COLOR_TYPES: Readonly<Record<number, { colorSpace: string; depths: readonly number[]; hasAlpha: boolean }>> = {
  0: { colorSpace: "grayscale", depths: [1, 2, 4, 8, 16], hasAlpha: false },
  2: { colorSpace: "rgb", depths: [8, 16], hasAlpha: false },
  3: { colorSpace: "indexed", depths: [1, 2, 4, 8], hasAlpha: false },
  4: { colorSpace: "grayscale_alpha", depths: [8, 16], hasAlpha: true },
  6: { colorSpace: "rgba", depths: [8, 16], hasAlpha: true },
};

/**
 * Eight bytes of signature, 25 of the header chunk and 12 of an empty closing chunk make 45. It
 * also keeps the fixed reads below, up to byte 28, inside the buffer.
 */
const SHORTEST_PNG = 45;

export function parsePng(bytes: Buffer): ImageVerdict {
  if (bytes.length < SHORTEST_PNG || bytes.readUInt32BE(8) !== 13 || chunkType(bytes, 8) !== "IHDR") {
    return refused("PNG", "png_framing", "png_framing_invalid");
  }
  const width = bytes.readUInt32BE(16);
  const height = bytes.readUInt32BE(20);
  const [bitDepth, type, compression, filter, interlace] = bytes.subarray(24, 29) as unknown as number[];
  const color = COLOR_TYPES[type!];
  const hasKnownMethods = compression === 0 && filter === 0 && interlace! <= 1;
  // An unknown colour type has no entry and is refused like a wrong depth. Type 3 with a depth of
  // 16 fails, since indexed colour goes up to 8.
  if (!color?.depths.includes(bitDepth!) || !hasKnownMethods || !hasSoundDimensions(width, height)) {
    return refused("PNG", "png_ihdr", "png_dimensions_invalid");
  }

  const chunks = readChunks(bytes);
  if (chunks === "truncated") return refused("PNG", "png_framing", "png_chunk_truncated");
  // A missing closing chunk leaves the end null, which never equals the length, so this one
  // comparison refuses both that and bytes behind the closing chunk.
  if (!chunks.hasData || chunks.end !== bytes.length) {
    return refused("PNG", "png_framing", "png_terminal_or_data_missing");
  }
  const { colorSpace, hasAlpha } = color;
  return {
    isAccepted: true,
    format: "PNG",
    method: "png_signature_ihdr",
    parser: "png_bounded",
    warnings: [],
    properties: { format: "PNG", width, height, bitDepth, colorSpace, hasAlpha, dpi: chunks.dpi, orientation: null },
  };
}

/** `end` is where the last chunk ends, null when there is none. */
function readChunks(bytes: Buffer): { dpi: Density | null; hasData: boolean; end: number | null } | "truncated" {
  let dpi: Density | null = null;
  let hasData = false;
  let offset = 8;
  // Length, type and checksum take four bytes each, so 12 is the smallest chunk. A shorter rest
  // ends the loop.
  while (offset + 12 <= bytes.length) {
    const type = chunkType(bytes, offset);
    const length = bytes.readUInt32BE(offset);
    // The sum is a plain number and can't wrap round, even for the greatest 32-bit length, so the
    // offset grows with each step.
    const next = offset + 12 + length;
    if (next > bytes.length) return "truncated";
    // Unit 1 means the metre; with any other unit the densities give only the shape of a pixel.
    if (type === "pHYs" && length === 9 && bytes[offset + 16] === 1) {
      dpi = { x: dpiFromMetres(bytes.readUInt32BE(offset + 8)), y: dpiFromMetres(bytes.readUInt32BE(offset + 12)) };
    }
    if (type === "IDAT") hasData = true;
    if (type === "IEND") return { dpi, hasData, end: next };
    offset = next;
  }
  return { dpi, hasData, end: null };
}

function chunkType(bytes: Buffer, offset: number): string {
  return bytes.toString("latin1", offset + 4, offset + 8);
}
