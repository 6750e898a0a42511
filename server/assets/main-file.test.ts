import { join } from "node:path";
import { expect, test } from "vitest";
import { addAsset } from "../../testing/assets.ts";
import { openTestLibrary } from "../../testing/library.ts";
import { followMovedFile } from "./main-file.ts";

const main = join("/new", "lamp", "lamp.stl");
const notedPaths = [
  { what: "the main file in a former storage folder", noted: join("/old", "lamp", "lamp.stl"), found: main },
  { what: "the main file itself", noted: main, found: main },
  { what: "another file there", noted: join("/old", "lamp", "shade.stl") },
  { what: "another asset's file of that name", noted: join("/old", "vase", "lamp.stl") },
  { what: "a file of that name in the storage folder", noted: join("/new", "old", "lamp", "lamp.stl") },
];
for (const { what, noted, found = noted } of notedPaths) {
  test(`${what} is looked for where it ${found === noted ? "was" : "lies now"}`, () => {
    const db = openTestLibrary();
    const files = ["lamp.stl", "shade.stl"].map((name) => ({ name, localName: name, downloaded: true }));
    addAsset(db, { id: "lamp", folder: "lamp", files });
    expect(followMovedFile({ db, DIRS: { downloads: "/new" }, modelId: "lamp", filePath: noted })).toBe(found);
  });
}
