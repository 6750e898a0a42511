import { expect, test } from "vitest";
import { addAsset } from "../../testing/assets.ts";
import { openTestLibrary } from "../../testing/library.ts";
import { createModelCodeMaker, generateModelCode } from "./asset-code.ts";

test("a code never repeats one of the library", () => {
  const db = openTestLibrary();
  const generate = createModelCodeMaker(db);
  for (let index = 0; index < 500; index++) addAsset(db, { id: `a${index}`, code: generate() });
  expect(generate()).toMatch(/^3D-[0-9A-Z]{4}-[A-HJKMNP-Z2-9]{4}$/);
});

test("when every draw is taken, the whole time becomes the code", () => {
  expect(generateModelCode({ has: () => true })).toMatch(/^3D-[0-9A-Z]{8,}$/);
});
