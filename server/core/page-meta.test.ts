import { expect, test } from "vitest";
import { parseMeta } from "./page-meta.ts";

test("a page's title and picture are found whichever attribute comes first", () => {
  const html = `<meta charset="utf-8"><meta property="og:title" content="Ada's cube"><META content='/a.png' property='og:image'>`;
  expect(parseMeta(html)).toEqual({ title: "Ada's cube", image: "/a.png" });
  expect(parseMeta("<title>Cube</title>")).toEqual({ title: null, image: null });
});
