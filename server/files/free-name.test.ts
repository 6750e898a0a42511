import { expect, test } from "vitest";
import { createDistinctNames, freeNameWithNumber, freeNameWithUnderscore } from "./free-name.ts";

const cases = [
  { find: freeNameWithUnderscore, name: "gear/model.step", taken: ["gear/model.step"], free: "gear/model_1.step" },
  { find: freeNameWithUnderscore, name: "a.stl", taken: ["a.stl", "a_1.stl"], free: "a_2.stl" },
  { find: freeNameWithNumber, name: "a.tar.gz", taken: ["a.tar.gz", "a.tar (2).gz"], free: "a.tar (3).gz" },
  { find: freeNameWithNumber, name: "Cube", taken: ["Cube"], free: "Cube (2)" },
  { find: freeNameWithNumber, name: "Cube", taken: [], free: "Cube" },
];
for (const { find, name, taken, free } of cases) {
  test(`${name} becomes ${free} beside ${taken.length} others`, () => {
    expect(find(name, (candidate) => taken.includes(candidate))).toBe(free);
  });
}

test("the files of a new folder get names of their own, however they are written", () => {
  const names = ["a/b.png", "a/B.PNG", "a/b_2.png", "a/b.png", "a/.b", "a/.b", "ü", "u\u0308"].map(
    createDistinctNames(),
  );
  expect(names).toEqual(["a/b.png", "a/B_2.PNG", "a/b_2_2.png", "a/b_3.png", "a/.b", "a/.b_2", "ü", "u\u0308_2"]);
});
