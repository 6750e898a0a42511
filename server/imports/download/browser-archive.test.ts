/*
 * Checks which files the reader keeps from a downloaded archive and which archives it refuses
 * outright. Archives are built in memory and written to a fresh test folder, because the reader
 * takes a path. The refusal cases mostly add one flaw to a sound model, so that the flaw alone can
 * cause the refusal.
 */
import { symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, test } from "vitest";
import { createTestFolder } from "../../../testing/folders.ts";
import { changeByte, forgeSize, renameEntry } from "../../../testing/product-package.ts";
import { png, zip } from "../../../testing/samples.ts";
import { readBrowserDownloadArchive } from "./browser-archive.ts";

function inspect(archive: Buffer) {
  const path = join(createTestFolder(), "set.zip");
  writeFileSync(path, archive);
  return readBrowserDownloadArchive(path);
}

/**
 * Only the opening bytes of a JPEG: enough for "true.JPG" to pass as a cover and for "false.png"
 * to fail, since content and extension must agree.
 */
const jpeg = Buffer.from([0xff, 0xd8, 0xff, 0xe0]);

test("all models and the first real picture are kept, in the archive's order", async () => {
  // The hidden picture and the mislabelled one are passed over, "true.JPG" takes the only cover
  // place, and "second.png" comes too late.
  const archive = zip({
    "empty.txt": "",
    ".hidden/cover.png": png(),
    "false.png": jpeg,
    "b.3mf": "b",
    "true.JPG": jpeg,
    "second.png": png(),
    "a.stl": "a",
  });
  const { files, primaryModelName } = await inspect(archive);
  expect(files.map(({ name }) => name)).toEqual(["b.3mf", "true.JPG", "a.stl"]);
  expect(primaryModelName).toBe("b.3mf");
});

describe("an archive is refused as a whole", () => {
  // Its 100 bytes lie between the forged sizes 10 and 1000, so both directions of a false size are
  // tried.
  const model = { "a.stl": "a".repeat(100) };
  const archives: Record<string, () => Buffer> = {
    "without a model": () => zip({ "a.png": png(), "__MACOSX/._a.stl": "x" }),
    "with an archive in it": () => zip({ ...model, "more.tar.gz": "x" }),
    "with names that differ in case only": () => zip({ ...model, "A.STL": "b" }),
    "with the name of a device": () => zip({ ...model, "aux.txt": "x" }),
    "with a file below a file": () => zip({ ...model, b: "x", "b/c.stl": "x" }),
    "that leads out of its folder": () => renameEntry(zip({ ...model, "xx/b.stl": "b" }), "xx/b.stl", "../b.stl"),
    "whose file is larger than it says": () => forgeSize(zip(model), "a.stl", 10),
    "whose file is smaller than it says": () => forgeSize(zip(model), "a.stl", 1000),
    "whose dropped file is damaged": () => changeByte(zip({ ...model, "note.txt": "some text" }), "note.txt"),
    "with 101 models": () => zip(Object.fromEntries(Array.from({ length: 101 }, (_, index) => [`${index}.stl`, "x"]))),
  };
  for (const [name, make] of Object.entries(archives)) {
    test(name, async () => {
      await expect(inspect(make())).rejects.toThrow();
    });
  }

  // The link's target is a sound archive, but `lstat` looks at the link itself, which is no
  // regular file.
  test("when it is only a link", async () => {
    const folder = createTestFolder();
    writeFileSync(join(folder, "real.zip"), zip(model));
    symlinkSync(join(folder, "real.zip"), join(folder, "link.zip"));
    await expect(readBrowserDownloadArchive(join(folder, "link.zip"))).rejects.toThrow("Browser archive is invalid");
  });
});
