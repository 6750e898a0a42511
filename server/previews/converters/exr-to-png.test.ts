/*
 * Checks the PNG that exrToPngBuffer makes of tiny EXR files, and the errors with which it refuses
 * others. `exr` builds a valid file byte by byte; the tests for refusals then overwrite or cut off
 * a few bytes of it, found by the names in the header. Only the first test looks at pixels.
 */
import sharp from "sharp";
import { expect, test } from "vitest";
import { exrToPngBuffer } from "./exr-to-png.ts";

test("brightness is fitted to a display, transparency is not, and the first row stays on top", async () => {
  const png = await exrToPngBuffer(
    exr([
      { red: 0.5, green: 0.18, blue: 4, alpha: 0.5 },
      { red: -1, green: Number.NaN, blue: 1, alpha: 1 },
    ]),
  );
  const { data, info } = await sharp(png).raw().toBuffer({ resolveWithObject: true });
  expect(info).toMatchObject({ width: 1, height: 2, channels: 4 });
  // Colours are raised to 1/2.2 and scaled: 0.5 gives 186 and 0.18 gives 117, while 4 is held at
  // 255. Alpha is only scaled, so 0.5 becomes 128. The negative value and NaN end as 0.
  expect([...data]).toEqual([186, 117, 255, 128, 0, 0, 255, 255]);
});

test("a picture that is declared too large isn't decoded", async () => {
  const bytes = exr([{ red: 1, green: 1, blue: 1, alpha: 1 }]);
  // Skips 17 bytes of name and type, 4 of length and 8 for left and top, to reach the right edge.
  // From 0 to 10000 makes 10001 columns, one too many.
  bytes.writeInt32LE(10_000, bytes.indexOf("dataWindow\0box2i\0") + 17 + 4 + 8);
  await expect(exrToPngBuffer(bytes)).rejects.toThrow("EXR too large to preview (10001x1, limit 10000px)");
});

test("a file that doesn't say how large its picture is holds none", async () => {
  const bytes = exr([{ red: 1, green: 1, blue: 1, alpha: 1 }]);
  // The new name is as long as the old one, so the header stays whole and just the window is
  // missing.
  bytes.write("lostWindow", bytes.indexOf("dataWindow"));
  await expect(exrToPngBuffer(bytes)).rejects.toThrow("No image data found in EXR");
});

/**
 * Byte 60 lies within the channel list. The second damage changes the length of a box2i from 16 to
 * 9, and the third sets the first channel's sampling across to 65535, where at most 4 is allowed.
 */
const DAMAGES: [what: string, damage: (bytes: Buffer) => Buffer][] = [
  ["is cut off", (bytes) => bytes.subarray(0, 60)],
  [
    "has a field that ends elsewhere",
    (bytes) => bytes.fill(9, bytes.indexOf("box2i\0") + 6, bytes.indexOf("box2i\0") + 7),
  ],
  [
    "shares its colours among all pixels",
    (bytes) => bytes.fill(255, bytes.indexOf("A\0") + 10, bytes.indexOf("A\0") + 12),
  ],
];
for (const [what, damage] of DAMAGES) {
  test(`a header that ${what} is refused, since its decoder would never end`, async () => {
    const bytes = exr([{ red: 1, green: 1, blue: 1, alpha: 1 }]);
    await expect(exrToPngBuffer(damage(bytes))).rejects.toThrow("EXR header is damaged");
  });
}

interface Pixel {
  red: number;
  green: number;
  blue: number;
  alpha: number;
}

/** A picture that is one pixel wide, in the plainest form of the format: nothing is compressed. */
function exr(rows: Pixel[]): Buffer {
  const int = (...values: number[]) => Buffer.from(Int32Array.from(values).buffer);
  const float = (...values: number[]) => Buffer.from(Float32Array.from(values).buffer);
  const field = (name: string, type: string, value: Buffer) => [
    Buffer.from(`${name}\0${type}\0`),
    int(value.length),
    value,
  ];
  // Each channel takes 18 bytes: its name with a zero, 8 bytes, and the sampling across and down.
  const channels = ["A", "B", "G", "R"].map((name) => Buffer.concat([Buffer.from(`${name}\0`), int(2, 0, 1, 1)]));
  const header = Buffer.concat([
    int(20000630, 2),
    ...field("channels", "chlist", Buffer.concat([...channels, Buffer.alloc(1)])),
    ...field("compression", "compression", Buffer.alloc(1)),
    ...field("dataWindow", "box2i", int(0, 0, 0, rows.length - 1)),
    ...field("displayWindow", "box2i", int(0, 0, 0, rows.length - 1)),
    ...field("lineOrder", "lineOrder", Buffer.alloc(1)),
    ...field("pixelAspectRatio", "float", float(1)),
    ...field("screenWindowCenter", "v2f", float(0, 0)),
    ...field("screenWindowWidth", "float", float(1)),
    Buffer.alloc(1),
  ]);
  // A row is its number, the length of its data and four floats in the order of the channel list,
  // 24 bytes in all.
  const lines = rows.map(({ alpha, blue, green, red }, row) => [int(row, 16), float(alpha, blue, green, red)]);
  // Offsets count from the start of the file and take 8 bytes each, the upper half zero. With two
  // rows they are the header's length plus 16 and plus 40.
  const offsets = rows.map((_, row) => int(header.length + rows.length * 8 + row * 24, 0));
  return Buffer.concat([header, ...offsets, ...lines.flat()]);
}
