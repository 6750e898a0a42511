import { expect, test } from "vitest";
import { createParseCache } from "./parse-cache.ts";

test("a result is found until its file changes", () => {
  const cache = createParseCache<string>();
  cache.set("a.stl", 1, "old");
  expect(cache.get("a.stl", 2)).toBeUndefined();
  cache.set("a.stl", 2, "new");
  expect(cache.get("a.stl", 2)).toBe("new");
});

test("the result used least recently makes room", () => {
  const cache = createParseCache<number>(2);
  cache.set("a", 0, 1);
  cache.set("b", 0, 2);
  cache.get("a", 0);
  cache.set("c", 0, 3);
  expect(["a", "b", "c"].map((key) => cache.get(key, 0))).toEqual([1, undefined, 3]);
});
