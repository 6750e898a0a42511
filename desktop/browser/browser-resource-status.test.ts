import { expect, test } from "vitest";
import type { TabResponse } from "../toolkit/platform.ts";
import { classifyResourceDenial, isThingiverseDocument } from "./browser-resource-status.ts";

const refused = { method: "GET", url: "https://cdn.thingiverse.com/a.png", status: 403, headers: {} };
const many = Object.fromEntries(Array.from({ length: 129 }, (_, index) => [`x-${index}`, ["1"]]));

const answers: { name: string; change: Partial<TabResponse>; denial: string | null }[] = [
  { name: "plainly refused", change: {}, denial: "RESOURCE_DENIED" },
  { name: "a challenge", change: { headers: { "CF-Mitigated": ["challenge"] } }, denial: "SITE_VERIFICATION_REQUIRED" },
  { name: "blocked", change: { headers: { "cf-mitigated": ["block"] } }, denial: "RESOURCE_DENIED" },
  { name: "undecided", change: { headers: { "cf-mitigated": ["challenge", "block"] } }, denial: "RESOURCE_DENIED" },
  {
    name: "told twice",
    change: { headers: { "cf-mitigated": ["challenge"], "CF-MITIGATED": ["challenge"] } },
    denial: "RESOURCE_DENIED",
  },
  { name: "flooded", change: { headers: { ...many, "cf-mitigated": ["challenge"] } }, denial: "RESOURCE_DENIED" },
  { name: "missing", change: { status: 404 }, denial: null },
  { name: "sent there", change: { method: "POST" }, denial: null },
  { name: "the page's own", change: { url: "https://www.thingiverse.com/a.png" }, denial: null },
  { name: "on another port", change: { url: "https://cdn.thingiverse.com:8443/a.png" }, denial: null },
  { name: "on the usual port", change: { url: "https://cdn.thingiverse.com:443/a.png" }, denial: "RESOURCE_DENIED" },
];
for (const { name, change, denial } of answers) {
  test(`a file that is ${name}: ${denial}`, () => {
    expect(classifyResourceDenial({ ...refused, ...change })).toBe(denial);
  });
}

test("only the site's own secure pages are watched", () => {
  const pages = ["https://thingiverse.com/", "http://thingiverse.com/", "https://a@www.thingiverse.com/", "nonsense"];
  expect(pages.map(isThingiverseDocument)).toEqual([true, false, false, false]);
});
