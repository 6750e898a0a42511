/*
 * Draws small box meshes and reads back the pixels, the files and the console lines that come of
 * them. Most tests take the default painter; passing null instead leads to wireframes, and passing
 * a painter that throws leads to no pictures. Files go to fresh test folders, and the console is
 * mocked around each test, so messages can be checked as well as pictures.
 */
import { readdirSync, statSync } from "node:fs";
import { join } from "node:path";
import sharp from "sharp";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { boxStl } from "../../../testing/model-files.ts";
import { binaryStl } from "../../../testing/samples.ts";
import { renderProductImage, renderProductImages } from "./headless-product-renderer.ts";

const SIDE = 800;
/** Nine pictures take long on a busy machine. */
const UNHURRIED = { timeout: 300_000 };
/**
 * Same order as the camera angles, since the tests compare whole lists and expect the pictures in
 * that order.
 */
const LABELS = ["main", "front", "right", "left", "top", "back", "bottom", "detail1", "detail2"];

// The renderer reports skipped sides and failures on the console. The spies keep that quiet and
// let tests ask for the exact message.
beforeEach(() => {
  for (const method of ["log", "warn"] as const) vi.spyOn(console, method).mockReturnValue();
  onTestFinished(() => void vi.restoreAllMocks());
});

test("the model stands in the middle of a white picture and fills most of it", UNHURRIED, async () => {
  const front = await renderProductImage(boxStl([40, 20, 7]), "front");
  expect(front?.extension).toBe("jpg");
  const grey = await sharp(front!.buffer).greyscale().raw().toBuffer({ resolveWithObject: true });
  expect(grey.info).toMatchObject({ width: SIDE, height: SIDE });
  // One byte per pixel, row after row. The background is near 255, so 200 leaves room for the
  // noise of JPEG.
  const isModel = (x: number, y: number) => grey.data[y * SIDE + x]! < 200;
  // 85 percent of the width, and half as high: the box seen along z.
  expect([55, 65, 400, 735, 745].map((x) => isModel(x, 400))).toEqual([false, true, true, true, false]);
  // 40 units fill 0.85 of 800 pixels, which is 680, so the box reaches from 60 to 740 across. Its
  // 20 units are 340 pixels, from 230 to 570. The probes lie 5 pixels to either side of these
  // edges.
  expect([225, 235, 565, 575].map((y) => isModel(400, y))).toEqual([false, true, true, false]);
});

test("sides from which a model is a mere line are left out, and the others are stored", UNHURRIED, async () => {
  const folder = join(createTestFolder(), "new", "folder");
  const images = await renderProductImages(boxStl([100, 100, 2]), folder);
  // Seen from the right or left the box is 2 wide and 100 high, a ratio of 50 where 8 is the
  // limit. From the top, tilted by 75 degrees, it still shows about 28 by 100 and stays.
  const shown = LABELS.filter((label) => label !== "right" && label !== "left");
  expect(images.map(({ label, path }) => [label, path])).toEqual(
    shown.map((label) => [label, join(folder, `${label}.jpg`)]),
  );
  expect(readdirSync(folder).sort()).toEqual(shown.map((label) => `${label}.jpg`).sort());
  expect(images[0]).toMatchObject({ desc: "主图" });
  expect(console.log).toHaveBeenCalledWith("[ProductRender] 跳过 right: 比例 50.0:1");

  // Whoever asks for one of those two, or for one that doesn't exist, gets the first.
  const [main, right] = await Promise.all(["main", "right"].map((l) => renderProductImage(boxStl([100, 100, 2]), l)));
  expect(right).toEqual(main);
});

test("a folder that can't be written costs the place, not the pictures", UNHURRIED, async () => {
  // A plain file stands where the parent folder should be, so making the folder fails for each
  // picture. The pictures are still listed, with an undefined path.
  const file = putFile(join(createTestFolder(), "file"));
  const images = await renderProductImages(boxStl([8, 8, 8]), join(file, "folder"), null);
  expect(images.map(({ label, path }) => [label, path])).toEqual(LABELS.map((label) => [label, undefined]));
});

test("without a painter there are wireframes, and without memory for one no pictures", UNHURRIED, async () => {
  const folder = createTestFolder();
  await renderProductImages(boxStl([100, 100, 2]), folder, null);
  // Wireframes skip the check for flat sides, so the same box that lost two pictures above now has
  // all nine.
  expect(readdirSync(folder)).toHaveLength(LABELS.length);
  expect((await sharp(join(folder, "main.jpg")).stats()).channels[0]!.min).toBeLessThan(200);
  expect(statSync(join(folder, "main.jpg")).size).toBeGreaterThan(1000);

  // A painter that fails to give a canvas isn't the same as none: the failure is logged and every
  // angle answers null, with no wireframes in their place.
  const createCanvas = () => {
    throw new Error("out of memory");
  };
  expect(await renderProductImages(boxStl([8, 8, 8]), folder, { createCanvas })).toEqual([]);
  expect(console.warn).toHaveBeenCalledWith("[ProductRender] gl创建失败:", "out of memory");
});

const box = boxStl([8, 8, 8]);
/**
 * All of these are refused while the mesh is read, before a canvas is asked for. The last two are
 * a largest extent of zero and one that isn't finite.
 */
const UNSEEN = {
  "no file": Buffer.alloc(0),
  "no triangles": binaryStl([]),
  "fewer triangles than it says": box.subarray(0, -1),
  "all corners in one point": boxStl([0, 0, 0]),
  "a corner that lies nowhere": boxStl([8, 8, Number.POSITIVE_INFINITY]),
};
for (const [what, bytes] of Object.entries(UNSEEN)) {
  test(`a mesh with ${what} gives no picture`, async () => {
    expect(await renderProductImages(bytes)).toEqual([]);
  });
}
