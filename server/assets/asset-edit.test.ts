import { expect, test } from "vitest";
import { openAssetLibrary } from "../../testing/asset-library.ts";
import { addAsset } from "../../testing/assets.ts";
import { listAuditLog } from "../core/logs.ts";
import { editAsset } from "./asset-edit.ts";
import { trashAsset } from "./trash/asset-trashing.ts";
import { restoreAsset } from "./trash/trash.ts";

test("a tag that an outside assistant has added while an edit waited for it stays", () => {
  const library = openAssetLibrary();
  addAsset(library.db, { id: "a", tags: ["old"] });
  const before = library.getModelById("a")!;
  library.db.prepare("UPDATE models SET tags = ? WHERE id = 'a'").run(JSON.stringify(["old", "theirs"]));
  const edited = editAsset(library, before, { tags: ["mine"] }, undefined, { formerTags: ["old"] });
  expect(edited.tags).toEqual(["theirs", "mine"]);
});

test("the audit trail lists no files for changes that leave them alone", () => {
  const library = openAssetLibrary();
  const files = [{ name: "a.stl", localName: "a.stl", downloaded: true }];
  addAsset(library.db, { id: "a", notes: "old", files, versions: [{ id: "1", name: "v1", files }] });
  const read = () => library.getModelById("a")!;
  expect(editAsset(library, read(), { notes: "new" })).toMatchObject({ files, versions: [{ files }] });
  trashAsset(library, read());
  restoreAsset(library, read());
  const entries = listAuditLog(library.db, { limit: 9 });
  expect(entries.map(({ action }) => action)).toEqual(["RESTORE", "DELETE", "UPDATE"]);
  expect(entries.at(-1)).toMatchObject({ before: { notes: "old" }, after: { notes: "new" } });
  expect(JSON.stringify(entries)).not.toContain("a.stl");
});
