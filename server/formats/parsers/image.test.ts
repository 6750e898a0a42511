/*
 * Tests the full recognition of images: what is reported of an accepted PNG, JPEG or BMP, and
 * which status and reason a refused file gets. Small builders make the files byte by byte, so that
 * a test can spoil one place and leave the rest sound. Each file goes through a real folder, since
 * recognizeImage takes a path.
 */
import { join } from "node:path";
import sharp from "sharp";
import { expect, test } from "vitest";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { png } from "../../../testing/samples.ts";
import { recognizeImage } from "./image.ts";

const folder = createTestFolder();

function recognize(name: string, content: string | Uint8Array, assetType = "image") {
  return recognizeImage({ filePath: putFile(join(folder, name), content), mimeType: "", assetType });
}

/** Only the frame of a JPEG, as large as its header says; no parser of ours looks at the pixels. */
function jpeg({ unit = 1, density = 300, scan = "pixels\xff\xd9" } = {}): Buffer {
  // The three segments are the JFIF header, the frame of 100 by 50 pixels with three components,
  // and the start of the scan. Densities are stored with the high byte first: 300 becomes 1 and
  // 44. Unit 1 counts dots per inch, unit 2 per centimetre.
  const segments = [
    `\xff\xe0\0\x10JFIF\0\x01\x02${String.fromCharCode(unit, density >> 8, density & 255, density >> 8, density & 255)}\0\0`,
    "\xff\xc0\0\x0b\x08\0\x32\0\x64\x03\0\0\0",
    "\xff\xda\0\x02",
  ];
  // Latin1 keeps each character one byte; UTF-8 would make two of "\xff".
  return Buffer.from(`\xff\xd8${segments.join("")}${scan}`, "latin1");
}

/** A top-down picture of 24 bits: two pixels in one row of eight bytes. */
function bmp(): Buffer {
  // 54 bytes of headers and one row of 8. Places not written stay 0, which means no compression
  // and an unknown density, hence the null dpi expected below.
  const bytes = Buffer.alloc(62);
  bytes.write("BM");
  bytes.writeUInt32LE(62, 2);
  bytes.writeUInt32LE(54, 10);
  bytes.writeUInt32LE(40, 14);
  bytes.writeInt32LE(2, 18);
  bytes.writeInt32LE(-1, 22);
  bytes.writeUInt16LE(1, 26);
  bytes.writeUInt16LE(24, 28);
  return bytes;
}

test("a PNG tells its size, colours and density", async () => {
  // PNG stores whole pixels per metre: 72 dpi is 2834.6, kept as 2835, which gives 72.009 on the
  // way back.
  const background = { r: 0, g: 0, b: 0, alpha: 0.5 };
  const image = sharp({ create: { width: 100, height: 50, channels: 4, background } }).withMetadata({ density: 72 });
  expect(recognize("a.png", await image.png().toBuffer())?.properties).toEqual({
    format: "PNG",
    width: 100,
    height: 50,
    bitDepth: 8,
    colorSpace: "rgba",
    hasAlpha: true,
    dpi: { x: 72.009, y: 72.009 },
    orientation: null,
  });
});

test("a JPEG tells its size, colours and density", () => {
  expect(recognize("a.jpg", jpeg())?.properties).toEqual({
    format: "JPEG",
    width: 100,
    height: 50,
    bitDepth: 8,
    colorSpace: "rgb",
    hasAlpha: false,
    dpi: { x: 300, y: 300 },
    orientation: null,
  });
  // 118 dots per centimetre times 2.54 are 299.72 per inch.
  const inCentimetres = recognize("a.jpg", jpeg({ unit: 2, density: 118 }));
  expect(inCentimetres?.properties).toMatchObject({ dpi: { x: 299.72, y: 299.72 } });
});

test("a BMP tells its size, colours and direction", () => {
  expect(recognize("a.bmp", bmp())?.properties).toEqual({
    format: "BMP",
    width: 2,
    height: 1,
    bitDepth: 24,
    colorSpace: "bgr",
    hasAlpha: false,
    dpi: { x: null, y: null },
    orientation: "top_down",
  });
});

test("an image under another's name is recognized with less confidence", () => {
  const mismatch = { detectedFormat: "PNG", confidence: 0.8, warnings: ["declared_extension_mismatch"] };
  expect(recognize("a.jpg", png())).toMatchObject(mismatch);
});

/** A PNG whose header says something else at one place. */
function pngWith(place: number, ...values: number[]): Buffer {
  const bytes = png();
  bytes.set(values, place);
  return bytes;
}

/**
 * Place 16 of a PNG begins the width, and 24 holds the bit depth with the colour type behind it; 4
 * bits don't go with type 2. Place 33 is the first byte of the length of the chunk after the
 * header, so 64 there claims at least 1 GiB. The JPEG cut at 30 bytes ends inside its frame
 * segment, which runs from 20 to 33. The nine megabytes are all zeros, but their size is the
 * reason given, not their missing signature.
 */
const refusals: [what: string, name: string, content: string | Uint8Array, status: string, reason: string][] = [
  [
    "a PNG with something behind its end",
    "a.png",
    Buffer.concat([png(), Buffer.alloc(1)]),
    "rejected",
    "png_terminal_or_data_missing",
  ],
  ["a PNG of impossible colours", "a.png", pngWith(24, 4, 2), "rejected", "png_dimensions_invalid"],
  [
    "a PNG of four billion pixels a side",
    "a.png",
    pngWith(16, 255, 255, 255, 255),
    "rejected",
    "png_dimensions_invalid",
  ],
  ["a PNG with a chunk of a gigabyte", "a.png", pngWith(33, 64), "rejected", "png_chunk_truncated"],
  [
    "a JPEG with something behind its end",
    "a.jpg",
    jpeg({ scan: "\xff\xd9more" }),
    "rejected",
    "jpeg_complete_framing_invalid",
  ],
  ["a JPEG without an end", "a.jpg", jpeg({ scan: "pixels" }), "rejected", "jpeg_terminal_missing"],
  ["a JPEG cut off within its header", "a.jpg", jpeg().subarray(0, 30), "rejected", "jpeg_segment_truncated"],
  ["a BMP longer than it says", "a.bmp", Buffer.concat([bmp(), Buffer.alloc(1)]), "rejected", "bmp_payload_invalid"],
  ["a TIFF", "a.tif", "II*", "unsupported", "no_safe_parser"],
  ["a GIF", "a.gif", "GIF89a", "unsupported", "image_magic_unrecognized"],
  ["a text named like a PNG", "a.png", "hello", "rejected", "image_magic_unrecognized"],
  ["an image of nine megabytes", "a.png", Buffer.alloc(9 * 1024 * 1024), "rejected", "image_size_invalid"],
];
for (const [what, name, content, status, reason] of refusals) {
  test(`${what} is ${status}`, () => {
    expect(recognize(name, content)).toMatchObject({ status, fallbackReason: reason, properties: null });
  });
}

test("a missing image is unavailable, and a mesh is none", () => {
  const file = { filePath: join(folder, "gone.png"), mimeType: "", assetType: "image" };
  expect(recognizeImage(file)).toMatchObject({ status: "unavailable", fallbackReason: "image_unavailable" });
  // The file is missing here as well, yet the answer is null: the asset type decides before the
  // file matters.
  expect(recognizeImage({ ...file, assetType: "3d_model" })).toBeNull();
});
