/*
 * Runs the catalogue functions on plain objects and compares their results. One table sends its
 * manifests through both the normaliser, which quietly drops or shortens what can't be shown, and
 * the validator, which names the problems in a fixed order. The other tests cover icon paths,
 * sorting and filtering.
 */
import { expect, test } from "vitest";
import {
  filterPluginCatalog,
  normalizePluginCatalogMetadata,
  sortPluginCatalog,
  validatePluginCatalogMetadata,
} from "./plugin-catalog.ts";

/**
 * What the normaliser answers for an empty manifest; the rows of the table give just the members
 * that differ from it.
 */
const EMPTY = {
  categories: [],
  keywords: [],
  homepage: null,
  repository: null,
  license: null,
  icon: null,
  catalog: { featured: false, verified: false, installSource: "local" },
};

const metadata: [what: string, manifest: object, shown: object, problems: string[]][] = [
  ["nothing", {}, {}, []],
  [
    "a good presentation",
    {
      categories: [" preview ", "preview"],
      keywords: ["a", " a "],
      homepage: "https://EXAMPLE.test",
      icon: "icons/a.svg",
    },
    { categories: ["preview"], keywords: ["a"], homepage: "https://example.test/", icon: "icons/a.svg" },
    [],
  ],
  [
    "a wrong kind of each",
    {
      categories: "preview",
      keywords: {},
      homepage: null,
      repository: "http://example.test",
      license: " ",
      catalog: [],
    },
    {},
    [
      "categories must be a string array",
      "keywords must be a string array",
      "homepage must be a valid HTTPS URL",
      "repository must be a valid HTTPS URL",
      "license must be a non-empty string",
      "catalog must be an object",
    ],
  ],
  [
    "wrong members",
    { categories: ["toys", 5], keywords: ["", "k".repeat(49)], catalog: { featured: "yes", installSource: "shop" } },
    { keywords: ["k".repeat(48)] },
    [
      "unknown category: toys",
      "unknown category: 5",
      "keywords must contain non-empty strings",
      "keywords must be 48 characters or fewer",
      "catalog.featured must be boolean",
      "catalog.installSource must be one of: bundled, community, local",
    ],
  ],
];
test.each(metadata)("a manifest with %s", (_what, manifest, shown, problems) => {
  expect(normalizePluginCatalogMetadata(manifest)).toEqual({ ...EMPTY, ...shown });
  expect(validatePluginCatalogMetadata(manifest)).toEqual(problems);
});

test("a picture comes from the plug-in's own folder", () => {
  // The path icons/a..b.png has no parent step in it and is still refused, as two dots in a row
  // are enough.
  const elsewhere = [
    "/abs.png",
    "C:icon.png",
    "data:x",
    "a\\b.png",
    "../x.png",
    "icons/a..b.png",
    "https://x.test/a.png",
  ];
  expect(elsewhere.map((icon) => normalizePluginCatalogMetadata({ icon }).icon)).toEqual(elsewhere.map(() => null));
});

test("the catalogue shows the best first, and finds by any word", () => {
  const entries = [
    { id: "zeta" },
    { id: "b", name: "beta", keywords: ["ToolBox"], categories: ["agent"] },
    { id: "c", name: "Alpha", catalog: { verified: true } },
    { id: "d", name: "omega", catalog: { featured: true } },
  ];
  const ids = (found: typeof entries) => found.map(({ id }) => id);
  // d is featured and c is verified; of the rest, b sorts by its name beta, and zeta, which has no
  // name, by its id.
  expect(ids(sortPluginCatalog(entries))).toEqual(["d", "c", "b", "zeta"]);
  // The query loses its space and both sides are lower-cased, so tool is found in the keyword
  // ToolBox.
  expect(ids(filterPluginCatalog(entries, { query: " tool" }))).toEqual(["b"]);
  expect(ids(filterPluginCatalog(entries, { category: "agent" }))).toEqual(["b"]);
  // Agent with a capital is no known category, so it restricts nothing, and only the featured
  // entry remains.
  expect(ids(filterPluginCatalog(entries, { category: "Agent", featured: true }))).toEqual(["d"]);
});
