/*
 * Checks that showPicture rejects an unreadable picture and keeps the earlier one in the document.
 */
import { expect, test } from "vitest";
import { showPicture } from "./image-area.ts";

test("a picture that can't be read leaves the one before, also where that one's element would answer for it", async () => {
  document.body.innerHTML = '<div id="viewer-img-preview"><img id="viewer-thumb-img"></div>';
  // An element that has decoded once succeeds here for any later source, so reusing it would hide
  // the failure.
  const decoded = new WeakSet<HTMLImageElement>();
  HTMLImageElement.prototype.decode = async function () {
    if (this.src.endsWith("missing.png") && !decoded.has(this)) throw new Error("can't be read");
    decoded.add(this);
  };
  await showPicture("/cover.png");
  await expect(showPicture("/missing.png")).rejects.toThrow();
  expect(document.querySelector("img")?.src).toMatch(/cover\.png$/);
});
