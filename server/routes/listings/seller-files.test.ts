/*
 * Checks the routes that list, copy, write and show a seller's own files, each against real
 * temporary folders. Most of the tests compare the whole content of a folder afterwards, so a file
 * that is lost, overwritten or put in the wrong place shows up. Warnings are silenced but
 * recorded, because the copying test also checks what was logged.
 */
import { mkdirSync, readdirSync, readFileSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { openAssetLibrary, serveToCaller } from "../../../testing/asset-library.ts";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { png } from "../../../testing/samples.ts";
import { serveRoutes } from "../../../testing/served-app.ts";
import { registerSellerFileRoutes } from "./seller-files.ts";

/** Threads start slowly on a busy machine. */
const UNHURRIED = { timeout: 300_000 };

const serveFiles = () => serveToCaller((app) => registerSellerFileRoutes(app, openAssetLibrary()));
/**
 * Maps each name in a folder to its text. It works for flat folders only, since reading a
 * subfolder as a file throws.
 */
const contentOf = (folder: string) =>
  Object.fromEntries(readdirSync(folder).map((name) => [name, readFileSync(join(folder, name), "utf8")]));

beforeEach(() => {
  vi.spyOn(console, "warn").mockReturnValue();
  onTestFinished(() => void vi.restoreAllMocks());
});

test("the files of a folder are listed, without folders and links", async () => {
  const ask = await serveFiles();
  const folder = createTestFolder();
  const path = putFile(join(folder, "a.jpg"), "abc");
  mkdirSync(join(folder, "b"));
  // The link leads to a file that is itself listed, so it is left out for being a link and not
  // because of its target.
  symlinkSync(path, join(folder, "c.jpg"));
  const list = (of: string) => ask(`GET /api/list-folder?path=${encodeURIComponent(of)}`);
  expect((await list(folder)).body).toEqual({ folder, files: [{ name: "a.jpg", path, size: 3 }] });
  expect(await list("")).toMatchObject({ status: 400, body: { error: "path required" } });
  expect(await list(join(folder, "gone"))).toMatchObject({ status: 404, body: { error: "folder not found" } });
  expect(await list(path)).toMatchObject({ status: 400, body: { error: "not a directory" } });
});

test("no photo is lost when photos of one name are copied together", UNHURRIED, async () => {
  const ask = await serveFiles();
  const folder = createTestFolder();
  const destDir = join(folder, "new", "listing");
  // This one is not among the sources, so a photo of the same name may replace it. b.jpg, below,
  // is both in the target folder and among the sources, and must survive.
  putFile(join(destDir, "a.jpg"), "old");
  const there = putFile(join(destDir, "b.jpg"), "was there");
  const sources = [
    putFile(join(folder, "one/a.jpg"), "first"),
    putFile(join(folder, "two/a.jpg"), "second"),
    putFile(join(folder, "one/b.jpg"), "third"),
    join(folder, "gone.jpg"),
    folder,
    7,
    there,
  ];
  // The first a.jpg replaces "old" and the second becomes "a (2).jpg". The third photo would land
  // on b.jpg, which is still a source, so it becomes "b (2).jpg". The b.jpg already there stays in
  // place and counts as copied, which makes four.
  const { body } = await ask("POST /api/copy-files", { sources, destDir });
  expect(body).toEqual({ copied: 4, files: ["a.jpg", "a (2).jpg", "b (2).jpg", "b.jpg"] });
  expect(contentOf(destDir)).toEqual({
    "a.jpg": "first",
    "a (2).jpg": "second",
    "b.jpg": "was there",
    "b (2).jpg": "third",
  });
  // The comparison covers all warnings: the folder is logged, while the missing file and the
  // number 7 are skipped without a word.
  expect(vi.mocked(console.warn).mock.calls).toEqual([[`[copy-files] ${folder}: no file`]]);
  // With nothing to copy, the target folder must not be created either.
  const nothing = await ask("POST /api/copy-files", { sources: [], destDir: join(folder, "unmade") });
  expect(nothing.body).toEqual({ copied: 0, files: [] });
  expect(readdirSync(folder)).not.toContain("unmade");
});

test("texts are written into their folder and nowhere else", async () => {
  const ask = await serveFiles();
  const dir = join(createTestFolder(), "listing");
  // Only the first name is a plain file name. The others climb out of the folder, name a folder,
  // are empty, or contain a slash, backslash or colon, and are refused on every platform alike.
  const names = ["标题.txt", "../out.txt", "..", ".", "", "a/b.txt", "a\\b.txt", "c:b.txt"];
  // The last two entries are malformed, one with a number as content and one null. They are
  // skipped and don't fail the request.
  const files = [...names.map((name) => ({ name, content: "text" })), { name: "a.txt", content: 1 }, null];
  expect((await ask("POST /api/write-text-files", { dir, files })).body).toEqual({ written: 1, dir });
  expect(contentOf(dir)).toEqual({ "标题.txt": "text" });
  // The parent folder is looked at too, because "../out.txt" would have landed there.
  expect(readdirSync(join(dir, ".."))).toEqual(["listing"]);
  expect((await ask("POST /api/write-text-files", { dir })).body).toEqual({ written: 0 });
  expect(await ask("POST /api/write-text-files", {})).toMatchObject({ status: 400, body: { error: "dir required" } });
});

test("pictures are shown, and no other file", async () => {
  const address = await serveRoutes((app) => registerSellerFileRoutes(app, openAssetLibrary()));
  const folder = createTestFolder();
  const show = (path: string) => fetch(`${address}/api/file-image?${new URLSearchParams({ path })}`);
  // A hidden folder and an extension in capitals must not keep a picture from being shown.
  const picture = await show(putFile(join(folder, ".hidden/a.PNG"), png()));
  expect(picture.headers.get("content-type")).toBe("image/png");
  expect(picture.headers.get("cache-control")).toBe("public, max-age=3600");
  expect(Buffer.from(await picture.arrayBuffer())).toEqual(png());
  // A folder can end in .png as well, so the extension alone doesn't decide.
  mkdirSync(join(folder, "folder.png"));
  for (const path of [putFile(join(folder, "a.txt")), join(folder, "gone.png"), join(folder, "folder.png")]) {
    const answer = await show(path);
    expect([answer.status, await answer.json()]).toEqual([404, { error: "not found" }]);
  }
});
