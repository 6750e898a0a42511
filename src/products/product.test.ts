import { expect, test } from "vitest";
import type { AssetFileEntry } from "../../common/asset-file-entry.ts";
import type { Asset } from "../shell/assets/library-records.ts";
import { applyRoles } from "./editing/picture-roles.ts";
import { countPictures, countRole, findMainPicture, picturesOf, toProduct } from "./product.ts";

const file = (name: string, more: Partial<AssetFileEntry> = {}) => ({
  name,
  localName: name,
  downloaded: true,
  ...more,
});
const asset = (id: string, files: AssetFileEntry[], media: object[] = []): Asset => {
  return { id, name: id, tags: [], files, assetType: "product", properties: { media } };
};

test("two pictures of the same name keep what is said of each, and are counted once", () => {
  const own = asset(
    "lamp",
    [file("photo.png"), file("lamp.stl")],
    [
      { assetId: "bulb", name: "photo.png", role: "detail_image", usageRights: "bought" },
      { name: "photo.png", role: "main_image", usageRights: "own" },
      { name: "gone.png", role: "size_chart" },
    ],
  );
  const product = toProduct(own, [asset("bulb", [file("photo.png")])]);
  expect(product.files.map(({ asset, role, item }) => [asset.id, role, item?.usageRights])).toEqual([
    ["lamp", "main_image", "own"],
    ["lamp", undefined, undefined],
    ["bulb", "detail_image", "bought"],
  ]);
  expect([countPictures(product), countRole(product, "size_chart")]).toEqual([2, 0]);

  const media = applyRoles(product, ({ asset }) => (asset.id === "bulb" ? "main_image" : "gallery_image"));
  expect(media.map(({ name, assetId, role, usageRights }) => [name, assetId, role, usageRights])).toEqual([
    ["gone.png", undefined, "size_chart", undefined],
    ["photo.png", undefined, "gallery_image", "own"],
    ["photo.png", "bulb", "main_image", "bought"],
  ]);
});

test("a linked picture without a file that the page can show is there all the same, and keeps its role", () => {
  const linked = (id: string, more: object): Asset => ({ ...asset(id, []), assetType: "image", ...more });
  const inPlace = linked("photo", { folder: "/home/ann", cover: "photo_auto.png", files: [{ name: "photo.png" }] });
  const drawing = linked("logo", { files: [file("logo.svg")] });
  const product = toProduct(asset("lamp", [file("lamp.png")]), [inPlace, drawing]);
  expect(product.files.map(({ file, role, url }) => [file.name, role, url])).toEqual([
    ["lamp.png", "main_image", "/downloads/lamp.png"],
    ["photo.png", "gallery_image", "/covers/photo_auto.png"],
    ["logo.svg", "gallery_image", null],
  ]);
  const media = applyRoles(product, ({ asset }) => (asset.id === "lamp" ? "gallery_image" : "size_chart"));
  const again = toProduct(asset("lamp", [file("lamp.png")], media), [inPlace, drawing]);
  expect(again.files.map(({ role }) => role)).toEqual(["gallery_image", "size_chart", "size_chart"]);

  // In another library, a package's files are the product's own.
  const own = media.map(({ assetId: _, ...item }) => item);
  const elsewhere = toProduct(asset("lamp", [file("lamp.png"), file("photo.png"), file("logo.svg")], own), []);
  expect(picturesOf(elsewhere).map(({ role, url }) => [role, url])).toEqual([
    ["gallery_image", "/downloads/lamp.png"],
    ["size_chart", "/downloads/photo.png"],
    ["size_chart", null],
  ]);
});

test("a picture that nobody has described is guessed by its name, and is never a document", () => {
  const files = [file("lamp.stl"), file("texture.png"), file("close-up.png"), file("b.png"), file("manual.pdf")];
  const product = toProduct(asset("lamp", files), []);
  expect(product.files.map(({ role }) => role)).toEqual([
    undefined,
    "main_image",
    "detail_image",
    "gallery_image",
    "document",
  ]);
  expect(findMainPicture(product)?.file.name).toBe("texture.png");
});
