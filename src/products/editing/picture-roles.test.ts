import { expect, test } from "vitest";
import { el } from "../../shell/element.ts";
import { toProduct } from "../product.ts";
import { createPictureRoles } from "./picture-roles.ts";

test("another main picture takes the place of the one before", () => {
  const files = ["front.png", "back.png", "side.png"].map((name) => ({ name, localName: name, downloaded: true }));
  const roles = createPictureRoles(el("button"), () => {});
  roles.show(toProduct({ id: "mug", name: "Mug", tags: [], files }, []));
  const selects = [...roles.root.querySelectorAll("select")];
  const shown = () => selects.map(({ value }) => value);
  expect(shown()).toEqual(["main_image", "gallery_image", "gallery_image"]);

  selects[1]!.value = "main_image";
  selects[1]!.dispatchEvent(new Event("change"));
  expect(shown()).toEqual(["gallery_image", "main_image", "gallery_image"]);
  expect(roles.part.takeEdit()?.metadata).toMatchObject({
    media: [{ role: "gallery_image" }, { role: "main_image" }, { role: "gallery_image" }],
  });
});
