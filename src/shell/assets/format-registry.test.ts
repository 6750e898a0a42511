import { expect, test } from "vitest";
import {
  assetTypeForName,
  formatEntries,
  type HandlerRegistration,
  previewable3dExtensions,
  registryMatchesFormats,
  viewable3dExtensions,
} from "./format-registry.ts";

test("what the viewer draws is less than what it answers for", () => {
  expect([previewable3dExtensions.has("sldprt"), viewable3dExtensions.has("sldprt")]).toEqual([true, false]);
  expect(previewable3dExtensions.has("blend")).toBe(false);
});

test("the name decides the type", () => {
  expect(["shop.SKU.json", "a.json", "Part.STL", "readme", ""].map(assetTypeForName)).toEqual([
    "product",
    "data",
    "3d_model",
    "other",
    "other",
  ]);
});

test("a registry of handlers must agree with the table exactly", () => {
  const handler = () => {};
  type Entries = [string, HandlerRegistration<typeof handler>][];
  const entries: Entries = formatEntries
    .filter(({ assetType, viewer }) => assetType === "3d_model" && viewer !== "none")
    .map(({ extension, viewer }) => [extension, { route: viewer, handler }]);
  const matches = (list: Entries) => registryMatchesFormats(formatEntries, new Map(list), "viewer");
  const others = entries.filter(([extension]) => extension !== "stl");
  expect(matches(entries)).toBe(true);
  expect(matches(others)).toBe(false);
  expect(matches([...others, ["stl", { route: "usd", handler }]])).toBe(false);
  expect(matches([...others, ["xyz", { route: "mesh", handler }]])).toBe(false);
  expect(matches([...entries, ["xyz", { route: "mesh", handler }]])).toBe(false);
});
