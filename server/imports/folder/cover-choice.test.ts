import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { threeMf } from "../../../testing/samples.ts";
import { chooseCoverImage, extract3mfThumb, scoreCoverImage } from "./cover-choice.ts";

const covers: [path: string, sizeBytes: number, score: number][] = [
  ["thumb-1.png", 150_000, 140],
  ["cover.webp", 600_000, 160],
  ["images/Cover.JPG", 1, 110],
  ["thumbnail_middle.png", 20_001, 20],
  ["photo.jpg", 10_000, 10],
];
for (const [path, size, score] of covers) {
  test(`${path} of ${size} bytes scores ${score} as a cover`, () => {
    expect(scoreCoverImage({ name: path.split("/").at(-1)!, archivePath: `/cover/a.zip::${path}`, size })).toBe(score);
  });
}

test("the first of the best pictures becomes the cover, and nothing but a picture", () => {
  const members = ["preview.stl", "a.jpg", "thumb.png", "cover.png"].map((name) => ({ name, size: 1 }));
  expect(chooseCoverImage(members)?.name).toBe("thumb.png");
  expect(chooseCoverImage(members.slice(0, 1))).toBeUndefined();
});

test("a 3MF file hands out its best picture", async () => {
  const file = threeMf({
    members: { "Metadata/plate_1.png": "plate", "Auxiliaries/.thumbnails/thumbnail_small.png": "small" },
  });
  const folder = createTestFolder();
  expect(String(await extract3mfThumb(file))).toBe("small");
  expect(String(await extract3mfThumb(putFile(join(folder, "a.3MF"), file)))).toBe("small");
  expect(await extract3mfThumb(putFile(join(folder, "a.3mf.txt"), file))).toBeNull();
  expect(await extract3mfThumb(putFile(join(folder, "broken.3mf")))).toBeNull();
  expect(await extract3mfThumb(threeMf())).toBeNull();
});
