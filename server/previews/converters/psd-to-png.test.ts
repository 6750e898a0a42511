import { createCanvas } from "@napi-rs/canvas";
import { writePsdBuffer } from "ag-psd";
import sharp from "sharp";
import { expect, test } from "vitest";
import { psdToPngBuffer } from "./psd-to-png.ts";

test("a document gives the picture of all its layers", async () => {
  const canvas = createCanvas(3, 2);
  const context = canvas.getContext("2d");
  context.fillStyle = "#102030";
  context.fillRect(0, 0, 3, 2);
  const png = await psdToPngBuffer(writePsdBuffer({ width: 3, height: 2, canvas: canvas as never }));
  const { data, info } = await sharp(png).raw().toBuffer({ resolveWithObject: true });
  expect(info).toMatchObject({ width: 3, height: 2 });
  expect([...data.subarray(0, 3)]).toEqual([0x10, 0x20, 0x30]);
});

const REFUSED = [
  { what: "for very large pictures", document: { version: 2 }, message: /^PSB .* is not supported/ },
  {
    what: "wider than the limit",
    document: { width: 10_001 },
    message: "PSD too large to preview (10001x1, limit 10000px)",
  },
  {
    what: "higher than the limit",
    document: { height: 10_001 },
    message: "PSD too large to preview (1x10001, limit 10000px)",
  },
  { what: "of 16 bits a channel", document: { bits: 16 }, message: "Only 8-bit PSD is supported" },
];
for (const { what, document, message } of REFUSED) {
  test(`a document ${what} is refused before its picture is decoded`, async () => {
    await expect(psdToPngBuffer(emptyDocument(document))).rejects.toThrow(message);
  });
}

/** A document that declares a picture without holding any. */
function emptyDocument({ version = 1, width = 1, height = 1, bits = 8 }): Buffer {
  const bytes = Buffer.alloc(38);
  bytes.write("8BPS");
  bytes.writeUInt16BE(version, 4);
  bytes.writeUInt16BE(3, 12);
  bytes.writeUInt32BE(height, 14);
  bytes.writeUInt32BE(width, 18);
  bytes.writeUInt16BE(bits, 22);
  bytes.writeUInt16BE(3, 24); // red, green and blue; the sections that follow are empty
  return bytes;
}
