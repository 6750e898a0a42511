import { constants } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { openAssetLibrary } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { createDriveOperations } from "./drive-operations.ts";
import { createDriveTree } from "./drive-tree.ts";

const { EIO, ENOENT, EPERM } = constants.errno;

function openDrive() {
  const { db, DIRS } = openAssetLibrary();
  const drive = createDriveOperations(createDriveTree({ db, downloadsDir: DIRS.downloads }));
  return {
    db,
    /** Adds an asset with one stored file for each name, which holds its own name. */
    add(id: string, localNames: string[], record: object = {}) {
      for (const name of localNames) putFile(join(DIRS.downloads, id, name), `${id}/${name}`);
      const files = localNames.map((localName) => ({ localName, downloaded: true }));
      addAsset(db, { id, folder: id, files, ...record });
    },
    list: (path: string) => new Promise((done) => drive.readdir(path, (status, names) => done(status || names))),
    attributes: (path: string) => new Promise((done) => drive.getattr(path, (status, found) => done(status || found))),
    read(path: string, length = 100, position = 0) {
      const buffer = Buffer.alloc(length);
      return new Promise((done) => {
        drive.read(path, 42, buffer, length, position, (status) =>
          done(status < 0 ? status : buffer.toString("utf8", 0, status)),
        );
      });
    },
  };
}

test("assets are listed by name, with the ending of the file that is read", async () => {
  const { db, add, list, read } = openDrive();
  add("plain", ["x.stl"], { name: "a/b" });
  add("bare", ["LICENSE"], { name: "Bare" });
  add("long", ["x.obj"], { name: "😀".repeat(70) });
  add("trashed", ["x.stl"], { deleted: true });
  add("lost", ["x.stl"], { name: "Lost", sync_state: "orphaned" });
  add("twin", ["y.stl"], { name: "a:b" });
  const source = putFile(join(createTestFolder(), "part.step"));
  add("indexed", ["part.stl"], {
    folder: join(source, ".."),
    files: [{ localName: "part.step" }, { localName: "indexed/part.stl", downloaded: true }],
  });
  const long = `${"😀".repeat(64)}.obj`;
  expect(await list("/All Assets")).toEqual(["a_b.stl", "Bare", long, "indexed.stl"]);
  expect(await list("/Orphaned")).toEqual(["Lost"]);
  expect(await read("/All Assets/a_b.stl")).toBe("plain/x.stl");
  expect(await read("\\All Assets\\a_b.stl", 3, 6)).toBe("x.s");
  expect(await read(`/All Assets/${long}`)).toBe("long/x.obj");
  expect(await read("/All Assets/indexed.stl")).toBe("indexed/part.stl");
  expect(await read("/Orphaned/Lost")).toBe("lost/x.stl");

  db.exec("UPDATE models SET name = 'Renamed' WHERE id = 'plain'");
  expect(await read("/All Assets/Renamed.stl")).toBe("plain/x.stl");
  expect(await read("/All Assets/a_b.stl")).toBe("twin/y.stl");
});

test("a name with a version is the same file, unless an asset is called so", async () => {
  const { add, read } = openDrive();
  add("gear", ["x.stl"], { name: "Gear" });
  add("second", ["y.stl"], { name: "Gear@v2" });
  expect(await read("/All Assets/Gear@v3.stl")).toBe("gear/x.stl");
  expect(await read("/All Assets/Gear@v2.stl")).toBe("second/y.stl");
});

test("collections hold their members", async () => {
  const { db, add, list, attributes, read } = openDrive();
  db.exec("INSERT INTO collections (id, name) VALUES ('2', 'Ships'), ('1', 'Cars: old')");
  add("boat", ["x.stl"], { collectionId: "2" });
  add("wreck", ["x.stl"], { collectionId: "2", deleted: true });
  expect(await list("/Collections")).toEqual(["Cars_ old", "Ships"]);
  expect(await list("/Collections/Ships")).toEqual(["boat.stl"]);
  expect(await attributes("/Collections/Ships")).toMatchObject({ mode: 0o40755, size: 4096 });
  expect(await attributes("/Collections/Ships/boat.stl")).toMatchObject({ mode: 0o100444, size: 10 });
  expect(await read("/Collections/Ships/boat.stl")).toBe("boat/x.stl");
});

test("what isn't there is answered with an error, never with an empty file", async () => {
  const { add, list, attributes, read } = openDrive();
  add("remote", [], { files: [{ localName: "x.stl", downloaded: false }] });
  add("hostile", [], { files: [{ localName: "../../secret", downloaded: true }] });
  for (const path of [
    "/All Assets/remote.stl",
    "/All Assets/hostile",
    "/All Assets/none",
    "/none",
    "/All Assets/a/b",
  ]) {
    expect(await attributes(path), path).toBe(-ENOENT);
    expect(await read(path), path).toBe(-EIO);
  }
  expect(await list("/Collections/none")).toBe(-EPERM);
});
