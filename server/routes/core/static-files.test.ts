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
    "Tu\u0308r.stl",
    "T%C3%BCr.stl",
    ".hidden",
    "My Kit/parts/wing.stl",
  ]) {
    putFile(join(dirs.downloads, name), name);
  }
  putFile(join(outside, "a%20key"), "secret");
  symlinkSync(outside, join(dirs.downloads, "out"));
  const address = await serveRoutes((app) => registerMedia(app, { DIRS: dirs, db: openTestLibrary() }));
  const read = async (...names: string[]) => {
    const answer = await fetch(`${address}/downloads/${names.map(encodeURIComponent).join("/")}`);
    return answer.ok ? answer.text() : answer.status;
  };

  expect(await read("My Part.stl")).toBe("My%20Part.stl");
  expect(await read("My Kit", "a+b.svg")).toBe("My Kit/a%2Bb.svg");
  expect(await read("The Set", "c.stl")).toBe("The%20Set/c.stl");
  expect(await read("50%.stl")).toBe("50%.stl");
  expect(await read("both .stl")).toBe("both .stl");
  expect(await read("T\u00fcr.stl")).toBe("Tu\u0308r.stl"); // as a Mac has spelled it
  expect([await read("gone.stl"), await read("out", "a key"), await read("My Kit")]).toEqual([404, 404, 404]);
  expect((await fetch(`${address}/downloads/%zz`)).status).toBe(404);
  expect(await read(".hidden")).toBe(404);
  expect(await read("My Kit", "parts\\wing.stl")).toBe("My Kit/parts/wing.stl"); // as Windows has named it
  const { headers } = await fetch(`${address}/downloads/My%20Kit/a+b.svg`);
  expect([headers.get("content-type"), headers.get("content-security-policy")]).toEqual(["image/svg+xml", "sandbox"]);
});

test("of hidden files only those of assets are served", async () => {
  const { dirs } = createLibraryFolder();
  const db = openTestLibrary();
  const addAsset = db.prepare("INSERT INTO models (id, name, folder) VALUES (?, 'Dragon', ?)");
  const addFile = db.prepare("INSERT INTO model_files (modelId, name, localName) VALUES (?, 'dragon', ?)");
  const files: [path: string, folder: string | null, localName: string][] = [
    ["kit/.dragon.stl", "kit", "kit/.dragon.stl"],
    ["kit/.cache/dragon.stl", "kit", "kit/.cache/dragon.stl"],
    ["kit/.my%20dragon.stl", "kit", "kit/.my%20dragon.stl"],
    ["restored/.dragon.stl", "restored", ".dragon.stl"],
    ["windows/.parts/dragon.stl", "windows", "windows\\.parts\\dragon.stl"],
    [".dragon.png", null, ".dragon.png"],
  ];
  for (const [id, [path, folder, localName]] of files.entries()) {
    putFile(join(dirs.downloads, path), path);
    addAsset.run(id, folder);
    addFile.run(id, localName);
  }
  const kept = [
    ".plivora-storage",
    ".dragon.stl",
    ".ssh/id_rsa",
    "other/.dragon.stl",
    "kit/.cache/other.stl",
    "kit/.ssh/.dragon.stl",
  ];
  for (const path of kept) putFile(join(dirs.downloads, path), path);
  const address = await serveRoutes((app) => registerMedia(app, { DIRS: dirs, db }));
  const read = async (path: string) => {
    const answer = await fetch(`${address}/downloads/${path}`);
    return answer.ok ? answer.text() : answer.status;
  };

  // The page asks for decoded names, with the folders within an asset encoded as one.
  for (const [path] of files) expect(await read(encodeURIComponent(decodeURIComponent(path)))).toBe(path);
  const detours = ["kit/.dragon.stl%2F..%2F..%2F.ssh%2Fid_rsa", "kit%5C..%5C.ssh%5Cid_rsa", "%252Essh/id_rsa"];
  for (const path of [...kept, ...detours]) expect([path, await read(path)]).toEqual([path, 404]);
  const part = await fetch(`${address}/downloads/kit/.dragon.stl`, { headers: { Range: "bytes=4-10" } });
  expect([part.status, await part.text()]).toEqual([206, ".dragon"]);
});
