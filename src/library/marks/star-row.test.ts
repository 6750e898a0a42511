/*
 * Counts the marked stars after synthetic pointer events, so that the two marks are seen to change
 * independently.
 */
import { expect, test } from "vitest";
import { createStarRow } from "./star-row.ts";

test("the stars up to the pointed one stand out until the pointer leaves, beside those of the rating", () => {
  const { stars, show } = createStarRow(() => {});
  const marked = (mark: string) => stars.filter((star) => star.classList.contains(mark)).length;
  show(2);

  // Index 3 is the star of rating 4: four stand out.
  stars[3]!.dispatchEvent(new Event("pointerenter"));
  expect([marked("hover"), marked("on")]).toEqual([4, 2]);

  stars[3]!.dispatchEvent(new Event("pointerleave"));
  expect([marked("hover"), marked("on")]).toEqual([0, 2]);
});
