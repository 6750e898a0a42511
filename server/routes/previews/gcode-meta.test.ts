/*
 * These tests serve the G-code routes over a fresh downloads folder and check the thumbnail, the
 * header values and the refusals. Headers are written in varied styles, since the reader has to
 * cope with differing spacing, line ends and lists of values.
 */
import { utimesSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createLibraryFolder, putFile } from "../../../testing/folders.ts";
import { gcode, png } from "../../../testing/samples.ts";
import { serveRoutes } from "../../../testing/served-app.ts";
import { registerGcodeRoutes } from "./gcode-meta.ts";

async function serveLibrary() {
  const { dirs } = createLibraryFolder();
  const address = await serveRoutes((app) => registerGcodeRoutes(app, { DIRS: dirs }));
  return {
    put: (name: string, content: string | Uint8Array) => putFile(join(dirs.downloads, name), content),
    ask: (what: "thumb" | "meta", path: string) =>
      fetch(`${address}/api/gcode-${what}?${new URLSearchParams({ path })}`),
  };
}

test("the largest picture in the header is the thumbnail, until the file changes", async () => {
  const { put, ask } = await serveLibrary();
  const read = async () => Buffer.from(await (await ask("thumb", "a/b.GCO")).arrayBuffer());
  const pictures = [png(3, 3), png(20, 10), png(10, 20)].map((thumbnail) => gcode({ thumbnail }));
  // Three headers in one file, with Windows line ends and no space before the picture data. 20 ×
  // 10 and 10 × 20 cover the same area, and the earlier one is expected to win.
  const path = put("a/b.GCO", pictures.join("").replaceAll("\n", "\r\n").replaceAll("; iVBOR", ";iVBOR"));
  expect(await read()).toEqual(png(20, 10));
  put("a/b.GCO", pictures[0]!);
  // Sets a time that surely differs from the first writing, so the kept picture can't be used
  // again.
  utimesSync(path, 1, 1);
  expect(await read()).toEqual(png(3, 3));
});

/**
 * Of several values the first counts: "12.34, 5.6" gives 12.34, and "1.2.3" is read as 1.2. A
 * value without digits gives null, while an unknown time or an unlisted key is left out. The last
 * header, with its long repeats, would stall a pattern that backtracks.
 */
const headers: [comments: string, meta: object][] = [
  [
    `; estimated printing time (normal mode) = 1h 2m 3s\nM73 P0\n; filament used [g] = 12.34, 5.6
; filament used [mm] = 1.2.3\n;layer_height=0.2\n; nozzle_diameter = 0.4,0.4\n; filament_type = PLA;PETG`,
    {
      printTimeRaw: "1h 2m 3s",
      filamentGrams: 12.34,
      filamentMm: 1.2,
      layerHeightMm: 0.2,
      nozzleDiameterMm: 0.4,
      filamentType: "PLA",
    },
  ],
  [
    "; model printing time: 9m 50s; total estimated time: 16m 39s\r\n; total layer number: 75\r\n; total filament weight [g] : 3",
    { printTimeRaw: "9m 50s", layerCount: 75, filamentGrams: 3 },
  ],
  ["; first_layer_height = 0.35\n; model printing time: unknown\n; filament used [g] = ...", { filamentGrams: null }],
  [`${"; estimated printing time".repeat(100_000)}\n;${" ".repeat(1_000_000)}`, {}],
];
for (const [comments, meta] of headers) {
  test(`the header "${comments.slice(0, 40)}…" is read`, async () => {
    const { put, ask } = await serveLibrary();
    put("a.gcode", comments);
    expect(await (await ask("meta", "a.gcode")).json()).toEqual({ ok: true, meta });
  });
}

test("what is no G-code file of the downloads is refused", async () => {
  const { put, ask } = await serveLibrary();
  put("a.stl", "solid");
  // Four mebibytes of filler push the picture out of the part of the file that is read, so it
  // counts as absent.
  put("plain.gcode", `${gcode()}${";".repeat(4 * 1024 * 1024)}\n${gcode({ thumbnail: png() })}`);
  const refusals = [
    ["/data/a.zip::a.gcode", 400, "zip-nested gcode not supported"],
    ["../a.gcode", 400, "Invalid path"],
    ["", 400, "Invalid path"],
    ["gone.stl", 404, "Not found"],
    ["a.stl", 400, "Not a G-code file"],
    ["plain.gcode", 404, "No embedded thumbnail found"],
  ] as const;
  for (const [path, status, error] of refusals) {
    const answer = await ask("thumb", path);
    expect([path, answer.status, await answer.json()]).toEqual([path, status, { error }]);
  }
});
