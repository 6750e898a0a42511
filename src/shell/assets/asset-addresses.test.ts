import { expect, test } from "vitest";
import { assetCoverUrl, downloadFileUrl } from "./asset-addresses.ts";
import type { Asset } from "./library-records.ts";

const asset = (parts: Partial<Asset>): Asset => ({ id: "a", name: "A", tags: [], ...parts });
const file = (localName: string | null, more = {}) => ({ name: "f", localName, ...more });

const covers: { name: string; asset: Partial<Asset>; address: string | null }[] = [
  {
    name: "a cover in the asset's folder",
    asset: { folder: "Cat 1", cover: "COVER.PNG" },
    address: "/downloads/Cat%201/COVER.PNG",
  },
  {
    name: "a moving one in the asset's folder",
    asset: { folder: "Cat", cover: "cover.gif" },
    address: "/downloads/Cat/cover.gif",
  },
  { name: "any other cover", asset: { folder: "Cat", cover: "a#1.png" }, address: "/covers/a%231.png" },
  {
    name: "a picture of a folder needs no mark",
    asset: { folder: "Cat", files: [file("img\\1.jpg")] },
    address: "/downloads/Cat/img/1.jpg",
  },
  {
    name: "without a folder it must be downloaded",
    asset: { files: [file("1.jpg"), file("2.jpg", { downloaded: 1 })] },
    address: "/downloads/2.jpg",
  },
  {
    name: "names that lead elsewhere are skipped",
    asset: { folder: "Cat", files: ["../1.jpg", "C:1.jpg", "a//1.jpg", "a/._1.jpg", null].map((name) => file(name)) },
    address: null,
  },
  {
    name: "a picture inside an archive comes last",
    asset: { files: [file(null, { archivePath: "/d/a.zip::x/1.png" })] },
    address: "/api/zip-entry?path=%2Fd%2Fa.zip%3A%3Ax%2F1.png",
  },
  {
    name: "a gigabyte in a small archive is no cover",
    asset: { files: [file(null, { archivePath: "/d/a.zip::x/1.png", size: 1024 ** 3 })] },
    address: null,
  },
];
for (const { name, asset: parts, address } of covers) {
  test(`cover: ${name}`, () => expect(assetCoverUrl(asset(parts))).toBe(address));
}

test("a file added to an asset that was indexed in place lies in the library, not in the user's folder", () => {
  for (const folder of ["/home/me/cats", "D:\\cats", "\\\\nas\\cats"]) {
    expect(downloadFileUrl(asset({ folder }), "a.stl")).toBe("/downloads/a.stl");
  }
});

test("a name that is encoded already isn't encoded twice, and a lone percent sign does no harm", () => {
  expect(downloadFileUrl(asset({ folder: "A%20B" }), "50%.stl")).toBe("/downloads/A%20B/50%25.stl");
});
