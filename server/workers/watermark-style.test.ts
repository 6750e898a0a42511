/*
 * Pins down how a payload becomes a watermark style, and where a watermark of that style lies on a
 * picture.
 */
import { expect, test } from "vitest";
import { positionCoordinates, readWatermarkStyle } from "./watermark-style.ts";

test("values that can't be used give way, and older names count, too", () => {
  const usual = {
    text: "",
    position: "bottom-right",
    opacity: 128,
    fontSize: 36,
    color: "#FFFFFF",
    margin: 20,
    logoScale: 18,
  };
  expect(readWatermarkStyle({})).toEqual(usual);
  // `Number` makes NaN of "x" and of [1, 2], and a null size falls through to the older name,
  // which is missing, too.
  expect(
    readWatermarkStyle({
      position: "left",
      opacity: "x",
      fontSize: null,
      color: "red",
      margin: "x",
      logoScale: [1, 2],
    }),
  ).toEqual(usual);
  // A null margin has no older name to fall back on and counts as the number 0, not as missing.
  // The size 500 is cut to 240, and the scale "2" is raised to 3.
  expect(
    readWatermarkStyle({
      watermark_text: " a\n b ",
      position: null,
      watermark_position: "center",
      watermark_opacity: 1,
      fontSize: 500,
      watermark_color: "#aBc123",
      margin: null,
      watermark_image_scale: "2",
    }),
  ).toEqual({
    text: "a b",
    position: "center",
    opacity: 255,
    fontSize: 240,
    color: "#aBc123",
    margin: 0,
    logoScale: 3,
  });
  expect(readWatermarkStyle({ opacity: 2 }).opacity).toBe(2);
});

/**
 * The spare room is 1000 - 79 = 921 by 800 - 54 = 746. Less the margin of 20 that gives 901 and
 * 726; half of it is 460.5, rounded to 461, and 373.
 */
const places = {
  "top-left": { left: 20, top: 20 },
  "top-right": { left: 901, top: 20 },
  "bottom-left": { left: 20, top: 726 },
  "bottom-right": { left: 901, top: 726 },
  center: { left: 461, top: 373 },
};
for (const [position, place] of Object.entries(places)) {
  test(`a watermark at "${position}" lies at ${place.left}, ${place.top}`, () => {
    const style = readWatermarkStyle({ position });
    expect(positionCoordinates({ width: 1000, height: 800 }, { width: 79, height: 54 }, style)).toEqual(place);
  });
}
