import { join } from "node:path";
import { expect, test } from "vitest";
import { openAssetLibrary } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { withPlaceUsers } from "./current-place-users.ts";

test("whoever takes up or gives up a place after the library was looked through counts, too", async () => {
  const library = openAssetLibrary();
  const { db, DIRS } = library;
  for (const id of ["former", "a", "b", "c"]) addAsset(db, { id });
  const kit = { root: DIRS.downloads, name: "kit", recursive: true };
  const list = (name: string) => JSON.stringify([{ name, localName: name, downloaded: true }]);
  db.exec("UPDATE models SET folder = 'kit' WHERE id = 'former'");

  await withPlaceUsers(library, [kit], (isUnused) => {
    expect([isUnused(kit), isUnused(kit, (id) => id === "former")]).toEqual([false, true]);
    db.exec("UPDATE models SET folder = NULL WHERE id = 'former'");
    expect(isUnused(kit)).toBe(true);
    const uses = [
      () => db.prepare("UPDATE models SET folder = 'kit' WHERE id = 'a'").run(),
      () => db.prepare("UPDATE models SET files = ? WHERE id = 'b'").run(list(join("kit", "b.stl"))),
      () => db.prepare("INSERT INTO model_files (modelId, name, localName) VALUES ('c', 'c', ?)").run(join("kit", "c")),
      () => addAsset(db, { id: "new", folder: "kit" }),
    ];
    for (const use of uses) {
      db.exec("SAVEPOINT use");
      use();
      expect(isUnused(kit)).toBe(false);
      db.exec("ROLLBACK TO use; RELEASE use");
      expect(isUnused(kit)).toBe(true);
    }
  });
});
