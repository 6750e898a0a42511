import { expect, test } from "vitest";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { folderItemsOf } from "./folder-items.ts";

const files: { file: AssetFileEntry; item: object | null }[] = [
  {
    file: { name: "Lid.STL", localName: "x 1.STL" },
    item: { type: "3d", url: "/downloads/box/x%201.STL", extension: "stl", name: "Lid.STL" },
  },
  { file: { name: "", localName: "photo.png" }, item: { type: "image", extension: "png", name: "photo.png" } },
  { file: { name: "LICENSE", localName: "LICENSE" }, item: { type: "other", extension: "" } },
  {
    file: { name: "", archivePath: "/a.zip::sub/part.3mf" },
    item: { type: "3d", url: "/api/zip-entry?path=%2Fa.zip%3A%3Asub%2Fpart.3mf", name: "sub/part.3mf" },
  },
  { file: { name: "photo.png", archivePath: "/a.zip::photo.png" }, item: { type: "other" } },
  { file: { name: "photo.png", url: "https://elsewhere/photo.png" }, item: null },
  { file: { name: "._Lid.STL", localName: "sub/._Lid.STL" }, item: null },
  { file: { name: "", archivePath: "/a.zip::sub/._part.3mf" }, item: null },
];
for (const { file, item } of files) {
  test(`${JSON.stringify(file)} ${item ? `gives ${JSON.stringify(item)}` : "has no card"}`, () => {
    const items = folderItemsOf({ id: "a", name: "A", tags: [], folder: "box", files: [file] });
    expect(items).toEqual(item ? [expect.objectContaining(item)] : []);
  });
}

test("the cover and the asset's own pictures come first", () => {
  const asset = { id: "a", name: "A", tags: [], cover: "a.webp", images: ["side", { url: "", name: "top.JPG" }, {}] };
  const items = folderItemsOf({ ...asset, files: [{ name: "a.stl", localName: "a.stl" }] });
  expect(items.map(({ name, url, extension }) => [name, url, extension])).toEqual([
    ["Cover", "/covers/a.webp", "webp"],
    ["side", "/images/side", "img"],
    ["top.JPG", "/images/top.JPG", "jpg"],
    ["a.stl", "/downloads/a.stl", "stl"],
  ]);
});
