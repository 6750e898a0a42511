import fs, { existsSync, readdirSync, readFileSync, symlinkSync } from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { dirname, join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { createLibraryFolder, createTestFolder, putFile } from "../../testing/folders.ts";
import { killAtRandomMoments } from "../../testing/kill-harness.ts";
import { endRemovals, hasUnendedRemovals, removeOwnedPaths } from "./whole-removal.ts";

const OPEN_FILE = "open.stl";

const systemError = (code: string) => Object.assign(new Error(`${code}: refused`), { code });

/** As Windows does it with a file that another program has open, or with a folder in which there is one. */
function refuseToRename(ending: string): void {
  const { renameSync } = fs;
  vi.spyOn(fs, "renameSync").mockImplementation((from, to) => {
    if (String(from).endsWith(ending)) throw systemError("EBUSY");
    renameSync(from, to);
  });
  syncBuiltinESMExports();
}
afterEach(() => {
  vi.restoreAllMocks();
  syncBuiltinESMExports();
});

test("when one file can't be removed, all others are still there", () => {
  const { dirs } = createLibraryFolder();
  const files = ["kit/a.stl", "kit/parts/b.stl", "kit/parts/deep/c.stl", "loose.stl"].map((name) =>
    putFile(join(dirs.downloads, name), name),
  );
  const cover = putFile(join(dirs.covers, "kit.png"));
  const targets = [
    { root: dirs.covers, name: "kit.png" },
    { root: dirs.downloads, name: "loose.stl" },
    { root: dirs.downloads, name: "kit", recursive: true },
    { root: dirs.downloads, name: join("kit", "a.stl") }, // listed twice, and one that isn't there
    { root: dirs.downloads, name: "missing.stl" },
  ];
  const blocked = putFile(join(dirs.downloads, "kit/parts", OPEN_FILE));
  refuseToRename(OPEN_FILE);
  const before = readdirSync(dirs.downloads, { recursive: true }).sort();
  expect(() => removeOwnedPaths(targets)).toThrow(`"${OPEN_FILE}" can't be removed: EBUSY`);
  expect(readdirSync(dirs.downloads, { recursive: true }).sort()).toEqual(before);
  expect(files.map((path) => readFileSync(path, "utf8"))).toEqual(
    files.map((path) => path.slice(dirs.downloads.length + 1)),
  );
  expect([cover, blocked].every(existsSync)).toBe(true);

  removeOwnedPaths(targets.filter(({ recursive }) => !recursive));
  expect(readdirSync(dirs.downloads)).toEqual(["kit"]);
  expect(readdirSync(dirs.covers)).toEqual([]);
});

test("all files stay until their removal is marked, and what is left of a marked one goes at the next start", () => {
  const { dirs } = createLibraryFolder();
  const roots = [dirs.downloads, dirs.covers];
  const paths = roots.map((root) => putFile(join(root, "kit"), "mesh"));
  const targets = roots.map((root) => ({ root, name: "kit" }));
  refuseToRename(".leaving");
  expect(() => removeOwnedPaths(targets)).toThrow('"kit" can\'t be removed: EBUSY');
  expect(paths.every(existsSync)).toBe(true);
  vi.restoreAllMocks();
  syncBuiltinESMExports();

  const { rmSync } = fs;
  vi.spyOn(fs, "rmSync").mockImplementation((path, options) => {
    if (String(path).startsWith(join(dirs.covers, ".removals"))) throw systemError("EBUSY"); // somebody looks at it
    rmSync(path, options);
  });
  syncBuiltinESMExports();
  removeOwnedPaths(targets);
  vi.restoreAllMocks();
  syncBuiltinESMExports();
  endRemovals(roots);
  expect(roots.map((root) => readdirSync(root))).toEqual([[], []]);
});

test("what is left of removals in a library that a stranger has sent brings no file out of its folder, nor in", () => {
  const { dirs } = createLibraryFolder();
  const outside = createTestFolder();
  const letter = putFile(join(outside, "letters/1.txt"));
  symlinkSync(outside, join(dirs.downloads, "link"));
  const removals = join(dirs.downloads, ".removals");
  putFile(join(removals, "1.leaving/link/autostart/program"));
  putFile(join(removals, "1.leaving/own.stl"));
  symlinkSync(dirname(letter), join(removals, "1.leaving/letters"));
  symlinkSync(dirname(letter), join(removals, "2.leaving"));
  symlinkSync(outside, join(dirs.covers, ".removals"));
  const gone = putFile(join(outside, "old.gone/2.txt"));
  const roots = [dirs.downloads, dirs.covers];
  endRemovals(roots.filter(hasUnendedRemovals));
  expect(readdirSync(outside).sort()).toEqual(["letters", "old.gone"]);
  expect([letter, gone, join(dirs.downloads, "own.stl")].every(existsSync)).toBe(true);
});

test("a disk without room for a folder can be emptied", () => {
  const { dirs } = createLibraryFolder();
  putFile(join(dirs.downloads, "kit/parts/a.stl"));
  putFile(join(dirs.covers, "kit.png"));
  vi.spyOn(fs, "mkdirSync").mockImplementation(() => {
    throw systemError("ENOSPC");
  });
  syncBuiltinESMExports();
  removeOwnedPaths([
    { root: dirs.downloads, name: "kit", recursive: true },
    { root: dirs.covers, name: "kit.png" },
  ]);
  expect([dirs.downloads, dirs.covers].map((root) => readdirSync(root))).toEqual([[], []]);
});

/** Makes a folder with five files and a cover, and removes both, again and again. */
const REMOVE_FOR_EVER = `
  import { mkdirSync, renameSync, writeFileSync } from "node:fs";
  import { removeOwnedPaths } from "./dist/server/files/whole-removal.js";

  const [, folder] = process.argv;
  for (let count = 0; ; count++) {
    const name = process.pid + "-" + count;
    mkdirSync(folder + "/new/" + name + "/parts", { recursive: true });
    for (const file of ["1", "2", "3", "parts/4", "parts/5"]) writeFileSync(folder + "/new/" + name + "/" + file, name);
    renameSync(folder + "/new/" + name, folder + "/downloads/" + name);
    removeOwnedPaths([{ root: folder + "/downloads", name, recursive: true }]);
    if (count === 0) console.log("started");
  }
`;

test("a removal that is killed has removed everything or nothing once the next start has ended it", async () => {
  const folder = createTestFolder();
  const downloads = join(folder, "downloads");
  putFile(join(downloads, "other.stl"));
  await killAtRandomMoments({
    script: REMOVE_FOR_EVER,
    args: [folder],
    longestMs: 50,
    check({ wasKilled }) {
      expect(wasKilled).toBe(true);
      endRemovals([downloads]);
      const names = readdirSync(downloads);
      expect(names).toContain("other.stl");
      expect(names).not.toContain(".removals");
      for (const name of names.filter((one) => one !== "other.stl")) {
        const files = readdirSync(join(downloads, name), { recursive: true, withFileTypes: true });
        expect([0, 5]).toContain(files.filter((entry) => entry.isFile()).length);
      }
    },
  });
});
