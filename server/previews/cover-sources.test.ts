import { execFileSync } from "node:child_process";
import sharp from "sharp";
import { expect, test } from "vitest";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { png, threeMf, zip } from "../../testing/samples.ts";
import { COVER_SOURCES, type CoverSource } from "./cover-sources.ts";

const small = png(3, 2);
const middle = png(8, 6);
const photo = await sharp(png(600, 300)).jpeg().toBuffer();

const THUMBNAILS = { "Metadata/thumbnail.png": small, "Auxiliaries/.thumbnails/thumbnail_middle.png": middle };
const KEPT_AS_THEY_ARE: { what: string; source: CoverSource; bytes: Buffer; picture: Buffer | null }[] = [
  {
    what: "the best thumbnail of a 3MF package",
    source: "3mf",
    bytes: threeMf({ members: THUMBNAILS }),
    picture: middle,
  },
  {
    what: "any stored picture of a 3MF package",
    source: "3mf",
    bytes: threeMf({ members: { "Metadata/plate_1.png": small }, stored: true }),
    picture: small,
  },
  { what: "nothing of a 3MF package without pictures", source: "3mf", bytes: threeMf(), picture: null },
  {
    what: "the first image of an archive, but not what macOS keeps beside it",
    source: "zip",
    bytes: zip({ "__MACOSX/._a.jpg": "junk", "a.txt": "text", "b.png/": "", "photos/A.JPG": photo, "b.png": small }),
    picture: photo,
  },
  {
    what: "an image that only browsers show",
    source: "image",
    bytes: Buffer.from("\0\0\0\x18ftypheic...", "latin1"),
    picture: Buffer.from("\0\0\0\x18ftypheic...", "latin1"),
  },
  {
    what: "nothing of a file that is no image",
    source: "image",
    bytes: Buffer.from("\0\x05\x16\x07 resource fork"),
    picture: null,
  },
];
for (const { what, source, bytes, picture } of KEPT_AS_THEY_ARE) {
  test(`the cover is ${what}`, async () => {
    const found = await COVER_SOURCES[source](putFile(`${createTestFolder()}/file`, bytes));
    expect(found && Buffer.from(found)).toEqual(picture);
  });
}

test("an image is scaled to the width of covers, and stands upright", async () => {
  const lyingPhoto = await sharp(photo).withMetadata({ orientation: 6 }).toBuffer();
  const cover = await COVER_SOURCES.sharp(putFile(`${createTestFolder()}/a.jpg`, lyingPhoto));
  expect(await sharp(cover).metadata()).toMatchObject({ format: "webp", width: 400, height: 800 });
});

const PDF = `%PDF-1.1
1 0 obj <</Type /Catalog /Pages 2 0 R>> endobj
2 0 obj <</Type /Pages /Kids [3 0 R 3 0 R] /Count 2>> endobj
3 0 obj <</Type /Page /Parent 2 0 R /MediaBox [0 0 72 144]>> endobj
trailer <</Root 1 0 R>>`;

test("documents, videos and sounds are drawn by the programs for them", async () => {
  const folder = createTestFolder();
  const make = (name: string, source: string) => {
    execFileSync("ffmpeg", ["-v", "error", "-f", "lavfi", "-i", source, `${folder}/${name}`]);
    return `${folder}/${name}`;
  };
  const covers = [
    await COVER_SOURCES.pdf(putFile(`${folder}/a.pdf`, PDF)),
    await COVER_SOURCES["ffmpeg-video"](make("a.mp4", "color=red:s=64x32:r=5:d=3")),
    await COVER_SOURCES["ffmpeg-video"](make("short.mp4", "color=red:s=64x32:r=5:d=1")),
    await COVER_SOURCES["ffmpeg-audio"](make("a.wav", "sine=d=1")),
  ];
  const sizes = await Promise.all(covers.map(async (cover) => sharp(cover!).metadata()));
  expect(sizes.map(({ width, height }) => [width, height])).toEqual([
    [96, 192],
    [320, 160],
    [320, 160],
    [320, 80],
  ]);
});
