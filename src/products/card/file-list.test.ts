/*
 * Checks that the row of a linked 3D model is draggable, and that its dragstart handler puts the
 * download address of the model's file on the drag.
 */
import { expect, test, vi } from "vitest";
import type { Asset } from "../../shell/assets/library-records.ts";
import { toProduct } from "../product.ts";
import { createFileList } from "./file-list.ts";

test("a model that belongs to a product can be dragged out of its card", () => {
  const files = [{ name: "ring.stl", localName: "ring.stl", downloaded: true }];
  const ring: Asset = { id: "ring", name: "Ring", tags: [], files, assetType: "3d_model", folder: "rings" };
  const list = createFileList({ onPreview() {}, onOpenAsset() {} });
  list.show(toProduct({ id: "set", name: "Set", tags: [], files: [], assetType: "product" }, [ring]));
  const row = list.root.querySelector<HTMLElement>(".file-row")!;
  expect(row.draggable).toBe(true);
  const setData = vi.fn();
  // The handler is reached through a plain Event with dataTransfer assigned to it; setData is all
  // this fake offers.
  row.dispatchEvent(Object.assign(new Event("dragstart"), { dataTransfer: { setData } }));
  const address = new URL("/downloads/rings/ring.stl", location.href).href;
  // The entry joins MIME type, file name and absolute address with colons, which is why the
  // address is resolved against the page first.
  expect(setData).toHaveBeenCalledWith("DownloadURL", `application/octet-stream:ring.stl:${address}`);
});
