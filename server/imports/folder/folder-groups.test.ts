import { expect, test } from "vitest";
import { openTestLibrary } from "../../../testing/library.ts";
import { ROOT_PROJECT_GROUP } from "./folder-inventory.ts";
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

const folders: [folder: string, project: string, isKnown: boolean][] = [
  ["D:\\prints\\Dragon", "Dragon", true],
  ["/prints/Dragon/files", "Dragon", true],
  ["local_1a2b3c4d_Dragon", "Dragon", true],
  ["local_1a2b3c4d_Dragon_Egg", "Dragon", false],
  ["local_1a2b3c4d_Big_Dragon", "Big Dragon", false],
  ["/prints/Artemis", "Art", false],
  ["/prints/dragon", "Dragon", false],
];
for (const [folder, project, isKnown] of folders) {
  test(`an asset in ${folder} ${isKnown ? "stands" : "doesn't stand"} for the project ${project}`, () => {
    const db = openTestLibrary();
    db.prepare("INSERT INTO models (id, name, folder) VALUES ('old', 'Old', ?)").run(folder);
    const groups = new Map([
      [null, ["/in/Dragon.stl"]],
      [project, ["/in/x/a.stl"]],
    ]);
    const known = [{ projectName: project, filePaths: ["/in/x/a.stl"], existingId: "old", existingName: "Old" }];
    expect(applyIncrementalFilter(db, groups, "/in")).toEqual(isKnown ? known : []);
    expect([...groups.keys()]).toEqual(isKnown ? [null] : [null, project]);
  });
}

test("a folder taken as one project is known by its own name, unless its asset is in the trash", () => {
  const db = openTestLibrary();
  db.exec("INSERT INTO models (id, name, folder, deleted) VALUES ('old', 'Old', '/in/Castle', 1)");
  const groups = new Map([[ROOT_PROJECT_GROUP, ["/in/Castle/a.stl"]]]);
  expect(applyIncrementalFilter(db, groups, "/in/Castle")).toEqual([]);
  db.exec("UPDATE models SET deleted = 0");
  expect(applyIncrementalFilter(db, groups, "/in/Castle")).toMatchObject([{ projectName: "Castle" }]);
});
