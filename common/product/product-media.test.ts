/*
 * Checks the role guessed from a name or a media item at a given position, and the kind told by a
 * file's extension.
 */
import { expect, test } from "vitest";
import { assetKindFromName } from "./file-kinds.ts";
import { guessMediaRole } from "./product-media.ts";

const roles = [
  ["white-detail.png", 0, "white_background"],
  ["说明书.pdf", 0, "instruction_image"],
  ["clip.MP4", 0, "video"],
  ["photo.webp", 0, "main_image"],
  ["photo.webp", 1, "gallery_image"],
  ["model.stl", 0, "document"],
  ["mug texture.png", 0, "main_image"],
  ["mug - Copy.png", 2, "gallery_image"],
  ["copy.txt", 0, "document"],
  [{ role: " Hero ", name: "size.png" }, 3, "main_image"],
  [{ role: "banner", name: "size.png" }, 0, "document"],
  [{ localName: "size.png" }, 0, "size_chart"],
] as const;
for (const [input, index, role] of roles) {
  test(`${JSON.stringify(input)} at ${index} is a ${role}`, () => expect(guessMediaRole(input, index)).toBe(role));
}

/**
 * The model pattern has "step" but not "stp", so "part.stp" falls through to "data"; case doesn't
 * matter, as "part.STEP" shows.
 */
const kinds = { "list.csv": "spreadsheet", "part.STEP": "3d_model", "scene.usdz": "3d_model", "part.stp": "data" };
for (const [name, kind] of Object.entries(kinds)) {
  test(`${name} is a ${kind} to a product`, () => expect(assetKindFromName(name)).toBe(kind));
}
