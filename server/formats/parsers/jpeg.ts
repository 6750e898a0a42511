/*
 * Walks the marker segments of a JPEG to check its framing and to collect size, bit depth,
 * components and pixel density, without decoding the scan. parseJpeg carries the frame and the
 * density along until the first scan, then requires the end marker to be the last thing in the
 * file and hands both to judgeFrame. findJPEGSOF is a separate, lenient search that shares only
 * the test for frame markers and returns nothing but the size.
 */
import { type Density, hasSoundDimensions, type ImageVerdict, refused, safeDpi } from "./image-verdict.ts";

const FIRST_RESTART = 0xd0;
const IMAGE_START = 0xd8;
const IMAGE_END = 0xd9;
const SCAN_START = 0xda;
const APP0 = 0xe0;

interface JpegFrame {
  bitDepth: number;
  height: number;
  width: number;
  components: number;
}

/** Goes through a JPEG's segments up to its first scan, whose end must be the file's. */
export function parseJpeg(bytes: Buffer): ImageVerdict {
  const badFraming = (reason: string) => refused("JPEG", "jpeg_framing", reason);
  let frame: JpegFrame | null = null;
  let dpi: Density | null = null;
  // The first two bytes are skipped unchecked; pickParser has compared them with the start marker
  // before it chooses this function.
  let offset = 2;
  while (offset < bytes.length) {
    if (bytes[offset] !== 0xff) return badFraming("jpeg_marker_invalid");
    // Several 0xff bytes may stand before a marker as filling. Past the end the read gives
    // undefined, which stops the loop, and the marker then becomes 0.
    while (bytes[offset] === 0xff) offset++;
    const marker = bytes[offset++] ?? 0;
    if (marker === IMAGE_END) break;
    if (marker >= FIRST_RESTART && marker <= IMAGE_START) continue; // these have no content
    const content = readSegment(bytes, offset);
    if (!content) return badFraming("jpeg_segment_truncated");
    // The content leaves out the two length bytes, so they are added: a stated length of 16 gives
    // 14 bytes of content and moves the offset by 16.
    offset += 2 + content.length;
    // A later APP0 segment without a usable density keeps the one found earlier.
    if (marker === APP0) dpi = readDensity(content) ?? dpi;
    if (isFrameMarker(marker)) {
      // readFrame reads up to index 5, so fewer than six bytes would make it read past the
      // content.
      if (content.length < 6) return refused("JPEG", "jpeg_sof", "jpeg_sof_invalid");
      frame = readFrame(content);
    }
    if (marker === SCAN_START) {
      // Within coded scan data a 0xff is followed by a zero byte, so pixels can't look like the
      // end marker. In a file of 1000 bytes it must be found at 998; anything behind it leads to a
      // refusal.
      const end = bytes.indexOf("\xff\xd9", offset, "latin1");
      if (end === -1) return badFraming("jpeg_terminal_missing");
      return end + 2 === bytes.length && frame ? judgeFrame(frame, dpi) : incomplete();
    }
  }
  return incomplete();
}

/** The size in the first frame header within the start of a JPEG, found without checking anything else. */
export function findJPEGSOF(start: Buffer): { height: number; width: number } | null {
  let offset = 2;
  // The furthest read below touches offset + 8, which must still lie in the buffer.
  while (offset < start.length - 8) {
    const marker = start[offset + 1]!;
    // Moves on by one byte over filling and stray data until a marker fits.
    if (start[offset] !== 0xff || marker === 0 || marker === 0xff) {
      offset++;
    } else if (isFrameMarker(marker)) {
      // Marker, length and bit depth take five bytes, then come the height and the width.
      return { height: start.readUInt16BE(offset + 5), width: start.readUInt16BE(offset + 7) };
    } else {
      offset += 2 + start.readUInt16BE(offset + 2);
    }
  }
  return null;
}

function isFrameMarker(marker: number): boolean {
  // 0xc4 holds Huffman tables and 0xc8 is reserved, so neither has a frame size although both lie
  // in the range.
  return marker >= 0xc0 && marker <= 0xcb && marker !== 0xc4 && marker !== 0xc8;
}

/** What a segment holds after its length; null when it runs past the end. */
function readSegment(bytes: Buffer, offset: number): Buffer | null {
  if (offset + 2 > bytes.length) return null;
  const length = bytes.readUInt16BE(offset);
  // The stated length includes its own two bytes, so less than 2 is impossible. Exactly 2 gives an
  // empty buffer, which is not null and so no truncation.
  return length < 2 || offset + length > bytes.length ? null : bytes.subarray(offset + 2, offset + length);
}

/** Dots per inch and per centimetre; other units only tell the shape of a pixel. */
const DPI_FACTORS: Readonly<Record<number, number>> = { 1: 1, 2: 2.54 };

function readDensity(content: Buffer): Density | null {
  // The unit stands at 7 and the densities at 8 and 10, which makes 12 bytes the least that can be
  // read.
  if (content.length < 12 || content.toString("latin1", 0, 5) !== "JFIF\0") return null;
  const factor = DPI_FACTORS[content[7]!];
  if (!factor) return null;
  // 118 dots per centimetre become 118 * 2.54 = 299.72 per inch before safeDpi.
  return { x: safeDpi(content.readUInt16BE(8) * factor), y: safeDpi(content.readUInt16BE(10) * factor) };
}

function readFrame(content: Buffer): JpegFrame {
  return {
    bitDepth: content[0]!,
    height: content.readUInt16BE(1),
    width: content.readUInt16BE(3),
    components: content[5]!,
  };
}

function judgeFrame({ bitDepth, height, width, components }: JpegFrame, dpi: Density | null): ImageVerdict {
  if (!hasSoundDimensions(width, height) || bitDepth === 0 || components === 0) return incomplete();
  const colorSpace = components === 1 ? "grayscale" : components === 3 ? "rgb" : "cmyk";
  return {
    isAccepted: true,
    format: "JPEG",
    method: "jpeg_signature_sof",
    parser: "jpeg_bounded",
    warnings: [],
    properties: { format: "JPEG", width, height, bitDepth, colorSpace, hasAlpha: false, dpi, orientation: null },
  };
}

function incomplete(): ImageVerdict {
  return refused("JPEG", "jpeg_sof", "jpeg_complete_framing_invalid");
}
