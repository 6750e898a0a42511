/*
 * Runs small packages, built for each case, through the public reader functions and so through the
 * package jobs behind them. Opening judges names, stated sizes and metadata; inspecting also
 * unpacks each asset and compares its digest; extracting writes one asset to a new path. The tests
 * go from spellings that are tolerated, through fallbacks and a faithful copy, to packages that
 * have to be refused at one of these stages.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestFolder } from "../../../testing/folders.ts";
import { changeByte, forgeSize, packProduct, putPackage, renameEntry } from "../../../testing/product-package.ts";
import { zip } from "../../../testing/samples.ts";
import { createProductPackExtractor, inspectProductPackFile, openProductPackFile } from "./package-reader.ts";

const PHOTO = "assets/images/photo.png";
const MIB = 1024 * 1024;

test("a package is read whatever tool has written its names and digests", async () => {
  // Only the photo may come out as an asset: its backslashes become slashes, .DS_Store is
  // ignorable, and the __MACOSX entry doesn't start with assets/.
  const files = { "assets\\images\\photo.png": "photo", "assets/.DS_Store": "junk", "__MACOSX/assets/x": "junk" };
  const sha256 = "4D4E14E0EEDEBBB1C1E5BA4FEC0AD4B3DB5E5B8B1DD4CD4BB7FEA20CBD0F4A4B";
  // Both the name of the list and the path inside it start with "./", which has to be dropped
  // before either is looked up.
  const path = putPackage({ files, checksums: null, members: { "./checksums.sha256": `${sha256}  ./${PHOTO}\n` } });
  const pack = await openProductPackFile(path);
  expect(pack).toMatchObject({ product: { title: "Lamp" }, compatibility: { legacy: false, warnings: [] } });
  expect(pack.assets).toEqual([{ name: PHOTO, bytes: 5, expectedSha256: sha256.toLowerCase() }]);
  // Opening passes because it compares no digests. The one given above isn't that of the content,
  // which shows only when the photo is unpacked.
  await expect(inspectProductPackFile(path)).rejects.toMatchObject({ code: "CHECKSUM_MISMATCH" });
});

test("the manifest can name other entries, and a record that can't be read gives way to the list", async () => {
  const entrypoints = { product: "data/lamp.json", checksums: "broken.json" };
  // The text "{" doesn't parse, so reading it as JSON gives undefined and the reader turns to
  // checksums.sha256. That entry is missing too, and its empty text yields a record without files.
  const members = { "data/lamp.json": '{"title":"Bulb"}', "broken.json": "{" };
  const path = putPackage({ manifest: { entrypoints }, product: {}, checksums: null, members });
  expect(await openProductPackFile(path)).toMatchObject({
    product: { title: "Bulb" },
    checksums: { files: {} },
    compatibility: { legacy: true, warnings: ["PRODUCTPACK_LEGACY_UNVERIFIED"] },
  });
});

test("the files of a package are written out as they were packed, and never over another file", async () => {
  const content = Buffer.alloc(3 * MIB, "plastic");
  const path = putPackage({ files: { [PHOTO]: "photo", "assets/raw/lamp.stl": content } });
  const { assets, totalBytes } = await inspectProductPackFile(path);
  // "photo" has 5 bytes and the model 3,145,728, so the total is 3,145,733. The metadata entries
  // don't count.
  expect(totalBytes).toBe(5 + content.length);
  const extract = createProductPackExtractor(path);
  const target = join(createTestFolder(), "lamp.stl");
  expect(await extract(assets[1]!, target)).toEqual({ sha256: assets[1]!.expectedSha256, bytes: content.length });
  expect(readFileSync(target).equals(content)).toBe(true);
  // The target exists since the extraction above, and the exclusive "wx" mode fails on it before
  // anything is unpacked, so the first content stays as it was.
  await expect(extract(assets[0]!, target)).rejects.toMatchObject({ code: "EEXIST" });
});

/**
 * Zeros shrink to a tiny fraction, so 40 MiB of them break the ratio limit by the stated sizes
 * alone.
 */
const bomb = packProduct({ files: { [PHOTO]: Buffer.alloc(40 * MIB) } });
/**
 * The forged bomb states 10 bytes and passes at opening, so only the count of bytes really
 * unpacked can stop it. The 17 MiB record is stored uncompressed, because as a compressed entry it
 * would meet the ratio limit before the 16 MiB one for metadata. The duplicate is made by renaming
 * video to photo after packing: the two names still differ in their slashes and collide only once
 * normalized.
 */
const hostile: [what: string, pack: Buffer, code: string, detail?: object][] = [
  ["a bomb", bomb, "PRODUCTPACK_COMPRESSION_RATIO_LIMIT", { entryName: PHOTO, expandedBytes: 40 * MIB }],
  ["a bomb that says it is small", forgeSize(bomb, PHOTO, 10), "PRODUCTPACK_COMPRESSION_RATIO_LIMIT"],
  [
    "a product record of 17 MiB",
    zip({ "product.json": `{"title":"${"x".repeat(17 * MIB)}"}` }, { stored: true }),
    "PRODUCTPACK_METADATA_TOO_LARGE",
    { entryName: "product.json", maxBytes: 16 * MIB },
  ],
  ["a climbing name", packProduct({ files: { "assets/../../x": "" } }), "PRODUCTPACK_UNSAFE_PATH"],
  ["a climbing name of Windows", packProduct({ files: { "assets\\..\\x": "" } }), "PRODUCTPACK_UNSAFE_PATH"],
  ["the path of a drive", packProduct({ files: { "C:\\x": "" } }), "PRODUCTPACK_UNSAFE_PATH", { entryName: "C:\\x" }],
  ["an absolute path", packProduct({ files: { "/x": "" } }), "PRODUCTPACK_UNSAFE_PATH"],
  ["a nameless folder", packProduct({ files: { "assets//x": "" } }), "PRODUCTPACK_UNSAFE_PATH"],
  [
    "a climbing name in its manifest",
    packProduct({ manifest: { entrypoints: { product: "../product.json" } } }),
    "PRODUCTPACK_UNSAFE_PATH",
  ],
  [
    "two entries of one name",
    renameEntry(packProduct({ files: { [PHOTO]: "a", "assets\\images\\video.png": "b" } }), "video", "photo"),
    "PRODUCTPACK_DUPLICATE_ENTRY",
    { entryName: PHOTO },
  ],
  ["no product", zip({ "manifest.json": "{}" }), "PRODUCTPACK_INVALID"],
  ["a changed byte", changeByte(packProduct({ files: { [PHOTO]: "photo" } }), PHOTO), "CHECKSUM_MISMATCH"],
  ["a byte changed in its product", changeByte(packProduct(), "product.json"), "CHECKSUM_MISMATCH"],
];
for (const [what, pack, code, detail = {}] of hostile) {
  test(`a package with ${what} is refused`, async () => {
    // Inspecting covers both stages, so one call meets refusals from opening as well as from
    // unpacking. A row without detail gets {}, which matches whatever detail the error carries.
    await expect(inspectProductPackFile(putPackage(pack))).rejects.toMatchObject({ statusCode: 400, code, detail });
  });
}

test("a file that lies about its size is stopped while it is written, too", async () => {
  const path = putPackage(forgeSize(bomb, PHOTO, 10));
  // Opening succeeds because the forged size is believed until the content is unpacked. During
  // extraction each piece is charged to the budget before it is written, so the piece that breaks
  // the limit never reaches the target.
  const { assets } = await openProductPackFile(path);
  const target = join(createTestFolder(), "photo.png");
  const code = "PRODUCTPACK_COMPRESSION_RATIO_LIMIT";
  await expect(createProductPackExtractor(path)(assets[0]!, target)).rejects.toMatchObject({ code });
});
