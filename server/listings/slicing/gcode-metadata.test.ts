/*
 * Checks what is read from the comments of G-code, one table row for each way of writing a weight,
 * a time or a support setting. Each row is tried twice: behind a long stretch of moves, and as the
 * whole file.
 */
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { type GcodeMetadata, parseGcodeMetadata } from "./gcode-metadata.ts";

/**
 * 13 bytes times 20,000 make 260,000, more than the two 64 KiB windows that are read. The text
 * behind the moves is therefore found only through the second window.
 */
const moves = "G1 X1 Y1 E.1\n".repeat(20_000);

/**
 * Only the fields named in a row are compared, so a row says nothing of the others.
 */
const comments: [what: string, text: string, metadata: Partial<GcodeMetadata>][] = [
  [
    "a weight that is named twice counts once",
    "; filament used [g] = 12.34\n; total filament used [g] = 12.34",
    { grams: 12.3, filamentUsed: [{ extruder: 0, grams: 12.34 }] },
  ],
  [
    "the filaments of several extruders add up",
    ";filament used [g]=0.00, 5.67, 1.5\r\n",
    {
      grams: 7.2,
      filamentUsed: [
        { extruder: 1, grams: 5.67 },
        { extruder: 2, grams: 1.5 },
      ],
    },
  ],
  [
    "without the filament's density its length tells the weight",
    "; filament used [mm] = 3772.85\n; filament used [cm3] = 9.07\n; total filament used [g] = 0.00",
    { grams: 11.3, filamentUsed: [] },
  ],
  ["a length in metres", "; filament used = 2.5m", { grams: 7.5 }],
  ["a length in millimetres", "; Filament used = 1234.5 mm", { grams: 3.7 }],
  ["a volume", ";FILAMENT:2400", { grams: 3 }],
  ["hours", "; estimated printing time (normal mode) = 1h 21m 30s", { seconds: 4890 }],
  ["days", "; estimated printing time (normal mode) = 26d 22h 30m 19s", { seconds: 2_327_419 }],
  ["seconds alone", "; estimated printing time = ?\n;TIME:5025", { seconds: 5025 }],
  ["supports", "; support_material_angle = 0\n; support_material = 1", { supportUsed: true }],
  ["no supports", "; support_material = 0\n; support_interface_layers = 0", { supportUsed: false }],
];
for (const [what, text, metadata] of comments) {
  test(`G-code comments: ${what}`, () => {
    const path = putFile(join(createTestFolder(), "a.gcode"), `; head\n${moves}${text}\n`);
    expect(parseGcodeMetadata(path)).toMatchObject(metadata);
    // The same file now holds nothing but the comments and fits into the first window.
    putFile(path, text);
    expect(parseGcodeMetadata(path)).toMatchObject(metadata);
  });
}
