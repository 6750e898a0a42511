import { expect, test } from "vitest";
import { openAssetLibrary } from "../../testing/asset-library.ts";
import { addAsset } from "../../testing/assets.ts";
import { editAsset } from "./asset-edit.ts";

test("a tag that an outside assistant has added while an edit waited for it stays", () => {
  const library = openAssetLibrary();
  addAsset(library.db, { id: "a", tags: ["old"] });
  const before = library.getModelById("a")!;
  library.db.prepare("UPDATE models SET tags = ? WHERE id = 'a'").run(JSON.stringify(["old", "theirs"]));
  const edited = editAsset(library, before, { tags: ["mine"] }, undefined, { formerTags: ["old"] });
  expect(edited.tags).toEqual(["theirs", "mine"]);
});
