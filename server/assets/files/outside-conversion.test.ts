import { chmodSync, existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, test } from "vitest";
import { openAssetLibrary } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { OUTSIDE_CONVERTERS } from "../../previews/converters/outside-converters.ts";
import { convertAssetFile } from "./outside-conversion.ts";

/** A library, and a program that stands in for FreeCADCmd: it gets the script, the input and the output. */
function openLibraryWith(program: string) {
  const library = openAssetLibrary();
  const standIn = putFile(join(createTestFolder(), "freecadcmd"), `#!/bin/sh\n${program}\n`);
  chmodSync(standIn, 0o755);
  const converter = { ...OUTSIDE_CONVERTERS["f3d-to-step"], candidates: ["/nowhere/freecadcmd", standIn] };
  return {
    ...library,
    put: (name: string, content?: string) => putFile(join(library.DIRS.downloads, name), content),
    convert: (id: string, candidates = converter.candidates) =>
      convertAssetFile(library, id, { ...converter, candidates }, "plugin:f3d-to-step"),
  };
}

const CONVERT = 'test -f "$1" && echo "$2" > "$3"';
const file = (name: string) => ({ name, localName: name, downloaded: true });

describe.skipIf(process.platform === "win32")("conversions by other programs", () => {
  test("the result joins the asset beside its source, under a name of its own", async () => {
    const { db, DIRS, events, convert, getModelById, put } = openLibraryWith(CONVERT);
    const source = put("Gear/model.F3D");
    put("Gear/model.step", "older");
    addAsset(db, { id: "a", folder: "Gear", deleted: true, files: [file("model.F3D"), file("other.f3d")] });

    const names = await Promise.all([convert("a"), convert("a")]);
    expect(names).toEqual([join("Gear", "model_1.step"), join("Gear", "model_2.step")]);
    expect(readFileSync(join(DIRS.downloads, names[0]!), "utf8")).toBe(`${source}\n`);
    const { files } = getModelById("a")!;
    expect(
      files
        .slice(2)
        .map(({ localName }) => localName)
        .sort(),
    ).toEqual(["model_1.step", "model_2.step"]);
    expect(files[2]).toMatchObject({ size: source.length + 1, downloaded: true });
    const rows = db.prepare("SELECT localName FROM model_files WHERE createdBy = 'plugin:f3d-to-step'").pluck().all();
    expect(rows.sort()).toEqual(names);
    expect(events).toEqual([]);
  });

  test("the user's own folder stays as it is", async () => {
    const { db, DIRS, convert, getModelById } = openLibraryWith(CONVERT);
    const folder = createTestFolder();
    putFile(join(folder, "in", "model.f3d"));
    addAsset(db, { id: "a", folder, files: [{ name: "model.f3d", relativePath: "in/model.f3d" }] });
    expect(await convert("a")).toBe("model.step");
    expect(readdirSync(join(folder, "in"))).toEqual(["model.f3d"]);
    expect(existsSync(join(DIRS.downloads, "model.step"))).toBe(true);
    expect(getModelById("a")!.files[1]).toMatchObject({ localName: "model.step" });
  });

  const FAILURES = [
    {
      what: "the program's words",
      program: "echo noise; echo ' no such thing ' >&2; exit 1",
      message: "no such thing",
    },
    { what: "its exit code, if it says nothing", program: "exit 3", message: "FreeCADCmd exited with code 3" },
    {
      what: "a result that isn't there",
      program: "exit 0",
      status: 500,
      message: OUTSIDE_CONVERTERS["f3d-to-step"].outputMissing,
    },
  ];
  for (const { what, program, status = 502, message } of FAILURES) {
    test(`a failure tells ${what}, and leaves nothing behind`, async () => {
      const { db, DIRS, convert, getModelById, put } = openLibraryWith(program);
      put("model.f3d");
      addAsset(db, { id: "a", files: [file("model.f3d")] });
      await expect(convert("a")).rejects.toMatchObject({ statusCode: status, message });
      expect(readdirSync(DIRS.downloads)).toEqual([".unfinished", "model.f3d"]);
      expect(getModelById("a")!.files).toHaveLength(1);
    });
  }

  test("what can't be converted is refused", async () => {
    const { db, convert, put } = openLibraryWith(CONVERT);
    put("model.f3d");
    addAsset(db, { id: "other", files: [file("model.stl")] });
    addAsset(db, { id: "gone", files: [file("gone.f3d")] });
    addAsset(db, { id: "outside", files: [file("../model.f3d")] });
    addAsset(db, { id: "a", files: [file("model.f3d")] });
    await expect(convert("nobody")).rejects.toMatchObject({ statusCode: 404, message: "Model not found" });
    await expect(convert("other")).rejects.toMatchObject({ statusCode: 400, message: "This asset has no .f3d file" });
    for (const id of ["gone", "outside"]) {
      await expect(convert(id)).rejects.toMatchObject({ statusCode: 404, message: "F3D file missing on disk" });
    }
    const notInstalled = convert("a", ["/nowhere/freecadcmd"]);
    await expect(notInstalled).rejects.toThrow(/^FreeCADCmd not found — install FreeCAD \(/);
  });
});
