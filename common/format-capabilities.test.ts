/*
 * Checks how names lead to formats and to broader file types, and how a faulty table is turned
 * down. The names run against the real table, which is loaded on import, while the bad tables are
 * built here and handed to `loadRegistry` directly.
 */
import { expect, test } from "vitest";
import { EXT_MAP, extToFileType, fileToType, inferFromFiles } from "./asset-types.ts";
import { capabilityForFilename, isThumbnailPreviewableExtension, loadRegistry } from "./format-capabilities.ts";

/**
 * "my.S-T-L" gives "s-t-l" behind the last dot, then "stl" once the hyphens go;
 * "models.old/readme" gives "oldreadme", which is no known extension.
 */
const names = [
  ["Part.STL", "stl"],
  ["archive.tar.gz", "gz"],
  ["part.X_T", "x_t"],
  ["my.S-T-L", "stl"],
  ["models.old/readme", undefined],
  ["", undefined],
] as const;
for (const [name, extension] of names) {
  test(`"${name}" is of the format ${extension ?? "unknown"}`, () => {
    expect(capabilityForFilename(name)?.extension).toBe(extension);
  });
}

test("a bad table stops the program with the code of its fault", () => {
  const row = { extensions: ["stl"], assetType: "3d_model", recognition: "x", viewer: "mesh", thumbnail: "mesh" };
  const load = (formats: unknown, schemaVersion = 1) => loadRegistry({ schemaVersion, formats });
  expect(() => load([row], 2)).toThrow("format_registry_schema");
  expect(() => load([{ ...row, thumbnail: "image" }])).toThrow("format_registry_row");
  // The second copy fails because "stl" is already taken, not because of its form.
  expect(() => load([row, row])).toThrow("format_registry_extension");
  expect(() => load([{ ...row, extensions: [".stl"] }])).toThrow("format_registry_extension");
  expect(load([{ ...row, mime: "" }]).get("stl")?.mime).toBe("application/octet-stream");
});

test("files are classified by name, lists by their most telling file", () => {
  expect(fileToType("shop.Product.JSON")).toBe("product");
  expect(fileToType("shop.product.json.bak")).toBe("other");
  // An ordinary object would answer with the constructor it inherits.
  expect(EXT_MAP.constructor).toBeUndefined();
  expect(extToFileType("weird.ex-e")).toBe("exe");
  expect(inferFromFiles(["a.png", { name: "b.pdf" }])).toBe("document");
  expect(inferFromFiles([{ localName: "x/a.sku.json" }, "a.png"])).toBe("product");
  expect(inferFromFiles([])).toBe("other");
  expect(isThumbnailPreviewableExtension("sldprt")).toBe(false);
});
