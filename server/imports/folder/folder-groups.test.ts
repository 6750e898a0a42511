import { join } from "node:path";
import { expect, test } from "vitest";
import { createLibraryFolder, putFile } from "../../../testing/folders.ts";
import { fingerprintLocalBuffer } from "../../files/local-file-identity.ts";
import { createLocalImportCatalog } from "../import-dedup-policy.ts";
import { detectGroupingAmbiguity } from "./grouping-ambiguity.ts";
import { applyIncrementalFilter } from "./incremental-filter.ts";

test("models beside the projects, and folders that look like parts of one, make the grouping ambiguous", () => {
  const doubts = (...keys: (string | null)[]) =>
    detectGroupingAmbiguity(new Map(keys.map((key) => [key, [key === null ? "/in/a.STL" : `/in/${key}/a.stl`]])));
  expect(doubts("Dragon", "Castle")).toBeNull();
  expect(doubts("Dragon", "Textures", "stl")).toEqual({
    rootHasModelFile: false,
    genericSubfolders: ["Textures", "stl"],
  });
  expect(doubts(null, "Dragon")).toEqual({ rootHasModelFile: true, genericSubfolders: [] });
  expect(detectGroupingAmbiguity(new Map([[null, ["/in/readme.pdf"]]]))).toBeNull();
});

const assets = [
  { what: "the name and the files", name: "Bone Giant", files: ["Guide", "body"], isKnown: true },
  { what: "the name that it had beside another", name: "Bone Giant 12345", files: ["Guide", "body"], isKnown: true },
  { what: "the name, the files and a note", name: "bone-giant", files: ["Guide", "body", "a note"], isKnown: true },
  { what: "the name and the first file", name: "Bone Giant", files: ["Guide", "legs"], isKnown: false },
  { what: "the name alone", name: "Bone Giant", files: ["Howto", "body"], isKnown: false },
  { what: "the files alone", name: "Old Giant", files: ["Guide", "body"], isKnown: false },
];
for (const { what, name, files, isKnown } of assets) {
  test(`an asset with ${what} of a project ${isKnown ? "stands" : "doesn't stand"} for it`, async () => {
    const { dirs, dataDir } = createLibraryFolder();
    const entries = files.map((content, index) => {
      const localName = `${index}.txt`;
      putFile(join(dirs.downloads, "old", localName), content);
      return { name: localName, localName, size: content.length, downloaded: true };
    });
    const fileHash = fingerprintLocalBuffer(files[0]);
    const catalog = createLocalImportCatalog([
      { id: "old", name, fileHash, folder: "old", files: JSON.stringify(entries) },
    ]);
    const project = ["Guide", "body"].map((content) => putFile(join(dataDir, "in", `${content}.txt`), content));
    const groups = new Map([
      [null, [project[0]!]],
      ["Bone_Giant - 12345", project],
    ]);
    const known = await applyIncrementalFilter({ dirs, catalog }, groups, "/in");
    expect(known).toMatchObject(isKnown ? [{ filePaths: project, existingId: "old", existingName: name }] : []);
    expect(groups.size).toBe(isKnown ? 1 : 2);
  });
}
