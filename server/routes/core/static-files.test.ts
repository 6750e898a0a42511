import { symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createLibraryFolder, createTestFolder, putFile } from "../../../testing/folders.ts";
import { openTestLibrary } from "../../../testing/library.ts";
import { serveRoutes } from "../../../testing/served-app.ts";
import { registerMedia } from "./static-files.ts";

test("a file that was saved under its encoded name is found by its decoded one, unless there is one of that name", async () => {
  const { dirs } = createLibraryFolder();
  const outside = createTestFolder();
  for (const name of [
    "My%20Part.stl",
    "My Kit/a%2Bb.svg",
    "The%20Set/c.stl",
    "50%.stl",
    "both%20.stl",
    "both .stl",
    ".hidden",
    "My Kit/.dragon.stl",
    "My Kit/parts/wing.stl",
    "My Kit/parts/.wing.stl",
  ]) {
    putFile(join(dirs.downloads, name), name);
  }
  putFile(join(outside, "a%20key"), "secret");
  symlinkSync(outside, join(dirs.downloads, "out"));
  const db = openTestLibrary();
  db.exec("INSERT INTO models (id, name) VALUES ('kit', 'My Kit')");
  db.exec("INSERT INTO model_files (modelId, name, localName) VALUES ('kit', '.dragon.stl', 'My Kit/.dragon.stl')");
  const fromWindows = String.raw`INSERT INTO model_files (modelId, name, localName) VALUES ('kit', '', 'My Kit\parts\.wing.stl')`;
  db.exec(fromWindows);
  const address = await serveRoutes((app) => registerMedia(app, { DIRS: dirs, db }));
  const read = async (...names: string[]) => {
    const answer = await fetch(`${address}/downloads/${names.map(encodeURIComponent).join("/")}`);
    return answer.ok ? answer.text() : answer.status;
  };

  expect(await read("My Part.stl")).toBe("My%20Part.stl");
  expect(await read("My Kit", "a+b.svg")).toBe("My Kit/a%2Bb.svg");
  expect(await read("The Set", "c.stl")).toBe("The%20Set/c.stl");
  expect(await read("50%.stl")).toBe("50%.stl");
  expect(await read("both .stl")).toBe("both .stl");
  expect([await read("gone.stl"), await read("out", "a key"), await read("My Kit")]).toEqual([404, 404, 404]);
  expect((await fetch(`${address}/downloads/%zz`)).status).toBe(404);
  expect([await read(".hidden"), await read("My Kit", ".dragon.stl")]).toEqual([404, "My Kit/.dragon.stl"]);
  const wings = ["parts\\wing.stl", "parts\\.wing.stl"];
  expect(await Promise.all(wings.map((name) => read("My Kit", name)))).toEqual([
    "My Kit/parts/wing.stl",
    "My Kit/parts/.wing.stl",
  ]);
  const { headers } = await fetch(`${address}/downloads/My%20Kit/a+b.svg`);
  expect([headers.get("content-type"), headers.get("content-security-policy")]).toEqual(["image/svg+xml", "sandbox"]);
});
