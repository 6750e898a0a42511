import { expect, test } from "vitest";
import { tagsAfterEdit } from "./tag-edit.ts";

test("lists of any length are compared at once: the whole server waits meanwhile", () => {
  const [former, edited] = ["old", "new"].map((word) => Array.from({ length: 50_000 }, (_, index) => word + index));
  expect(tagsAfterEdit([...former!, "other"], former!, edited!)).toEqual(["other", ...edited!]);
});
