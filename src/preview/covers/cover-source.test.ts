import { expect, test } from "vitest";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { pickCoverSource } from "./cover-source.ts";

const local = (localName: string): AssetFileEntry => ({ name: localName, localName, downloaded: true });
const packed = (entry: string, size?: number): AssetFileEntry => {
  return { name: entry, archivePath: `/data/a.zip::${entry}`, size };
};
const MIB = 1024 * 1024;

const cases: { files: AssetFileEntry[]; source: string | null }[] = [
  { files: [local("wood.png"), packed("photo.png"), local("spider.obj")], source: "/downloads/f/spider.obj" },
  { files: [local("part.gcode"), packed("photo.png"), local("Photo.PNG")], source: "/downloads/f/Photo.PNG" },
  { files: [local("part.gcode"), packed("photo.png")], source: "/api/zip-entry?path=%2Fdata%2Fa.zip%3A%3Aphoto.png" },
  {
    files: [packed("huge.png", 50 * MIB + 1), packed("photo.png", 50 * MIB)],
    source: "/api/zip-entry?path=%2Fdata%2Fa.zip%3A%3Aphoto.png",
  },
  { files: [packed("part.stl"), local("._part.stl"), local("part.3mf")], source: "/downloads/f/part.3mf" },
  { files: [packed("part.3mf"), packed("x/._part.stl")], source: null },
  { files: [{ ...local("part.stl"), downloaded: false }, local("notes.txt")], source: null },
];
for (const { files, source } of cases) {
  test(`${files.map((file) => file.archivePath ?? file.localName).join(", ")} gives ${source ?? "no cover"}`, () => {
    expect(pickCoverSource({ id: "1", name: "", tags: [], folder: "f", files })?.url ?? null).toBe(source);
  });
}
