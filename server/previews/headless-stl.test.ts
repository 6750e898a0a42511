/*
 * Renders small STL files to PNG and looks at the pixels, which sharp decodes again. The drawing
 * tests go through draw, which stores the bytes first since the renderer takes a path. The failing
 * ones call the renderer themselves and expect null, with or without a warning.
 */
import sharp from "sharp";
import { afterEach, expect, test, vi } from "vitest";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { asciiStl, binaryStl, tetrahedron } from "../../testing/samples.ts";
import { renderStlToPng } from "./headless-stl.ts";
import type { Vector } from "./vectors.ts";

const BACKGROUND = [0xf3, 0xf4, 0xf6, 0xff];
const WIDTH = 400;
const HEIGHT = 300;

afterEach(() => {
  // A spy left on console.warn would carry its calls into the last test, which at first expects
  // none.
  vi.restoreAllMocks();
});

test("a model is drawn whole, upright and in blue", async () => {
  const toFront = ([x, y, z]: Vector): Vector => [x, -y, z];
  // Mirroring reverses the order of a triangle's corners, so the last two change places to turn it
  // back.
  const facingUs = tetrahedron().map(([a, b, c]) => [toFront(a), toFront(c), toFront(b)] as const);
  const picture = await draw(binaryStl(facingUs));
  const [red, green, blue] = pixelAt(picture, 200, 150);
  expect(blue! - Math.max(red!, green!)).toBeGreaterThan(40);
  expect(picture.subarray(0, WIDTH * 4).equals(background(WIDTH))).toBe(true);
  expect(picture.subarray(-WIDTH * 4).equals(background(WIDTH))).toBe(true);
  // Its highest corner is at the top, and two are below.
  expect(pixelAt(picture, 200, 20)).not.toEqual(BACKGROUND);
  expect(pixelAt(picture, 200, 280)).toEqual(BACKGROUND);
});

test("where a model lies and how large it is makes no difference", async () => {
  const move = ([x, y, z]: Vector): Vector => [x + 4096, y, z - 8192];
  // 640 is 64 times 10: scaling by a power of two doesn't round a 32-bit float, and the two
  // pictures must agree byte for byte.
  const farAway = tetrahedron(640).map(([a, b, c]) => [move(a), move(b), move(c)] as const);
  const picture = await draw(binaryStl(farAway));
  expect(picture.equals(await draw(binaryStl(tetrahedron(10))))).toBe(true);
});

test("a model without triangles gives the background alone", async () => {
  // Without corners the extents are minus infinity, which drawStl turns into 1, so the view still
  // has a half height: 1 / 2 / 0.8 = 0.625.
  const picture = await draw(binaryStl([]));
  expect(picture.equals(background(WIDTH * HEIGHT))).toBe(true);
});

const UNREADABLE = {
  "shorter than a header": binaryStl().subarray(0, 83),
  "shorter than its triangles": binaryStl().subarray(0, -1),
  "a text": Buffer.from(asciiStl()),
  "endlessly large": binaryStl(tetrahedron(Number.POSITIVE_INFINITY)),
};
for (const [what, bytes] of Object.entries(UNREADABLE)) {
  test(`a file that is ${what} gives no picture`, async () => {
    vi.spyOn(console, "warn").mockReturnValue();
    expect(await renderStlToPng(storeStl(bytes))).toBeNull();
  });
}

test("where nothing can draw, or there is no memory for it, there is no picture", async () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const createCanvas = () => {
    throw new Error("out of memory");
  };
  // An explicit null keeps the default painter from being looked up, and the renderer returns
  // before it reads the file.
  expect(await renderStlToPng(storeStl(binaryStl()), null)).toBeNull();
  expect(warn).not.toHaveBeenCalled();
  expect(await renderStlToPng(storeStl(binaryStl()), { createCanvas })).toBeNull();
  expect(warn).toHaveBeenCalledWith("[Headless3D T1]", "out of memory");
});

async function draw(stl: Buffer): Promise<Buffer> {
  const png = await renderStlToPng(storeStl(stl));
  return sharp(png!).raw().toBuffer();
}

function storeStl(bytes: Buffer): string {
  return putFile(`${createTestFolder()}/model.stl`, bytes);
}

function pixelAt(picture: Buffer, x: number, y: number): number[] {
  // Four bytes a pixel, row by row: the pixel at 200, 150 begins at (150 * 400 + 200) * 4 =
  // 240800.
  const place = (y * WIDTH + x) * 4;
  return [...picture.subarray(place, place + 4)];
}

function background(pixels: number): Buffer {
  return Buffer.alloc(pixels * 4, Buffer.from(BACKGROUND));
}
