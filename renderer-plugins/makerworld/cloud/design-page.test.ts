import { expect, test } from "vitest";
import { designPage, projectSource } from "./design-page.ts";

const addresses: [url: string, source: ReturnType<typeof projectSource>][] = [
  ["https://www.makerworld.com/en/models/123-cube?from=search#profile", { region: "global", id: "123" }],
  [designPage("china", "77", { slug: "灯笼" }), { region: "china", id: "77" }],
  ["https://makerworld.com/MODELS/5", { region: "global", id: "5" }],
  ["http://makerworld.com/en/models/123-cube", null],
  ["https://makerworld.com/models/123abc", null],
  ["https://notmakerworld.com/models/5", null],
  ["https://makerworld.com/en?next=/models/5", null],
  ["a design", null],
];
for (const [url, source] of addresses) {
  test(`${url} is ${source ? `design ${source.id} of ${source.region}` : "no design's page"}`, () => {
    expect(projectSource(url)).toEqual(source);
  });
}
