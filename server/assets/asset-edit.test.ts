import { expect, test } from "vitest";
import { openAssetLibrary } from "../../testing/asset-library.ts";
import { addAsset } from "../../testing/assets.ts";
import { listAuditLog } from "../core/logs.ts";
import { editAsset } from "./asset-edit.ts";

test("a tag that an outside assistant has added while an edit waited for it stays", () => {
  const library = openAssetLibrary();
  addAsset(library.db, { id: "a", tags: ["old"] });
  const before = library.getModelById("a")!;
  library.db.prepare("UPDATE models SET tags = ? WHERE id = 'a'").run(JSON.stringify(["old", "theirs"]));
  const edited = editAsset(library, before, { tags: ["mine"] }, undefined, { formerTags: ["old"] });
  expect(edited.tags).toEqual(["theirs", "mine"]);
});

test("the audit trail keeps what an edit can change, and not the list of files each time", () => {
  const library = openAssetLibrary();
  addAsset(library.db, { id: "a", notes: "old", files: [{ name: "a.stl", localName: "a.stl", downloaded: true }] });
  expect(editAsset(library, library.getModelById("a")!, { notes: "new" }).files).toHaveLength(1);
  const [entry] = listAuditLog(library.db, { limit: 1 });
  expect(entry).toMatchObject({ before: { notes: "old" }, after: { notes: "new" } });
  expect(JSON.stringify(entry)).not.toContain("a.stl");
});
