/*
 * Checks which file `mainEntry` picks from short lists, whose entries are built by one helper for
 * each way a file can be held. The cases cover both steps of the choice: a model on disk wins
 * wherever it stands in the list, and without one the first file on disk is taken.
 */
import { expect, test } from "vitest";
import type { AssetFileEntry } from "./asset-file-entry.ts";
import { mainEntry } from "./main-file.ts";

const file = (localName: string): AssetFileEntry => ({ name: localName, localName, downloaded: true });
const inPlace = (relativePath: string): AssetFileEntry => ({ name: relativePath, localName: null, relativePath });
/**
 * Counts as lying on disk, but not as a model, so "kit.zip" stays the main file.
 */
const packed = (name: string): AssetFileEntry => ({ name, archivePath: `/kit.zip::${name}` });
const remote = (name: string): AssetFileEntry => ({ name, url: `https://example.com/${name}` });

const cases: { files: AssetFileEntry[]; main: string | undefined }[] = [
  { files: [file("a note.txt"), file("drkwood.jpg"), file("spider.OBJ"), file("washer.stl")], main: "spider.OBJ" },
  { files: [file("part.gcode"), file("plan.dxf"), file("vase.fcstd")], main: "vase.fcstd" },
  { files: [remote("vase.stl"), file("photo.jpg"), file("note.txt")], main: "photo.jpg" },
  { files: [file("kit.zip"), packed("vase.stl")], main: "kit.zip" },
  { files: [inPlace("photo.jpg"), inPlace("parts/vase.stl")], main: "parts/vase.stl" },
  { files: [remote("vase.stl")], main: undefined },
];
for (const { files, main } of cases) {
  test(`of ${files.map(({ name }) => name).join(", ")} the main file is ${main ?? "none"}`, () => {
    expect(mainEntry(files)?.name).toBe(main);
  });
}
