/*
 * Runs pictures through decidePictureRoles, first without any stated role and then with two
 * appended that have one.
 */
import { expect, test } from "vitest";
import { decidePictureRoles } from "./picture-roles.ts";

test("the first picture is the main one, whatever it is called, unless another is said to be", () => {
  const names = ["text.svg", "mug texture.png", "mug - Copy.png", "close-up.png"];
  const pictures = names.map((name) => ({ name, localName: name }));
  expect(decidePictureRoles(pictures)).toEqual(["gallery_image", "main_image", "gallery_image", "detail_image"]);
  // The hero near the end takes the main place, so "mug texture.png" drops from main_image to
  // gallery_image.
  const chosen = [...pictures, { name: "b.png", role: "hero" }, { name: "c.png", item: { role: "document" as const } }];
  expect(decidePictureRoles(chosen)).toEqual([
    "gallery_image",
    "gallery_image",
    "gallery_image",
    "detail_image",
    "main_image",
    "document",
  ]);
});
