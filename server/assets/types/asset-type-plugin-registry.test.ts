import { expect, test } from "vitest";
import { detect, findPluginForExtension, registerAssetTypePlugin } from "./asset-type-plugin-registry.ts";

const files = [
  ["photo.PNG", "", "image", 0.9],
  ["scan.bin", "image/png", "image", 0.85],
  ["data.csv", "text/csv", "spreadsheet", 0.9],
  ["file.unknown", "text/xml", "document", 0.85],
  ["weights.bin", "application/octet-stream", "other", 0],
  ["model.safetensors", "", "ai_asset", 0.95],
] as const;
for (const [filename, mimeType, type, confidence] of files) {
  test(`${filename} with "${mimeType}" is taken for ${type}`, () => {
    expect(detect(filename, mimeType)).toMatchObject({ type, confidence });
  });
}

test("extensions are found in any case but without their dot, and bad plug-ins are refused", () => {
  expect(findPluginForExtension("PNG")?.id).toBe("builtin.image");
  expect(findPluginForExtension(".png")).toBeNull();
  expect(() => registerAssetTypePlugin({ id: "x", name: "X", assetTypes: [], extensions: [] })).toThrow(
    "plugin[x].assetTypes must be a non-empty array",
  );
});
