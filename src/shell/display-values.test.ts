import { expect, test } from "vitest";
import { escapeMarkup, formatBytes } from "./display-values.ts";

test("sizes read as people write them", () => {
  const sizes = [0, 1023, 1024, 1024 ** 2, 5 * 1024 ** 3];
  expect(sizes.map(formatBytes)).toEqual(["", "1023 B", "1.0 KB", "1.00 MB", "5120.00 MB"]);
});

test("a text can't leave its place in markup", () => {
  expect(escapeMarkup(`<a title="x" id='y'>&amp;`)).toBe("&lt;a title=&quot;x&quot; id=&#39;y&#39;&gt;&amp;amp;");
  expect(escapeMarkup(null)).toBe("");
});
