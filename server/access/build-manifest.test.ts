/*
 * Tests the making and checking of a build manifest on real folders. Most cases lay out a small
 * source tree with its dist folder, store a manifest there, make one change and ask verifyBuild
 * whether the build may start. A change is a function of the folder, so the tables can pair it
 * with a description and, where it is refused, with the expected code.
 */
import { appendFileSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { type BuildManifest, collectAssets, createManifest, snapshotSources, verifyBuild } from "./build-manifest.ts";

const FILES = {
  "package.json": JSON.stringify({ version: "1.0.0", build: { files: ["server/**/*", "desktop/**/*", "!**/*.map"] } }),
  "package-lock.json": "{}",
  "index.html": "source",
  "vite.config.ts": "",
  "scripts/write-build-manifest.mjs": "",
  "src/main.ts": "main",
  "src/main.test.ts": "test",
  "public/logo.png": "logo",
  "dist/server/server.js": "",
  "dist/server/server.js.map": "",
  "dist/server/access/runtime-identity.js": "",
  "dist/desktop/main.js": "",
  "dist/desktop/page/desktop-bridge.js": "",
  "dist/app/index.html": "page",
  "dist/app/assets/main.js": "code",
};

/** A small build with its manifest; answers the folder of its sources. */
function build(): string {
  const folder = createTestFolder();
  for (const [name, content] of Object.entries(FILES)) putFile(join(folder, name), content);
  const dist = join(folder, "dist");
  const manifest = createManifest(snapshotSources(dist), collectAssets(dist));
  writeFileSync(join(folder, "dist/app/plivora-build.json"), JSON.stringify(manifest));
  return folder;
}

const append = (name: string) => (folder: string) => appendFileSync(join(folder, name), "x");
const add = (name: string) => (folder: string) => void putFile(join(folder, name));
const rewrite = (change: (manifest: BuildManifest) => object) => (folder: string) => {
  const path = join(folder, "dist/app/plivora-build.json");
  const manifest = JSON.parse(readFileSync(path, "utf8"));
  // The digests stay as they were unless the change names them, so a replaced list no longer fits
  // the digest made over it.
  writeFileSync(path, JSON.stringify({ ...manifest, ...change(manifest) }));
};

const harmless: [string, (folder: string) => void][] = [
  ["an untouched build", () => {}],
  ["an edited test", append("src/main.test.ts")],
  ["what an editor leaves among the sources", add("src/.main.ts.swp")],
  ["a file that doesn't belong to the build", append("dist/server/server.js.map")],
];
test.each(harmless)("%s may start", (_what, change) => {
  const folder = build();
  change(folder);
  // `false` means not packaged, so the sources are digested again as well.
  expect(verifyBuild(join(folder, "dist"), false, "1.0.0")).toMatchObject({ version: "1.0.0" });
});

/**
 * The order of the checks decides the code. A changed module would alter the source digest too,
 * but its own comparison comes earlier. A further module stands in no list, so it takes the new
 * snapshot of the sources to find it.
 */
const refused: [string, (folder: string) => void, string][] = [
  ["a changed module", append("dist/server/server.js"), "BUILD_FILE_MISMATCH"],
  ["a changed page", append("dist/app/assets/main.js"), "BUILD_FILE_MISMATCH"],
  ["a further file of the page", add("dist/app/assets/old.js"), "BUILD_ASSET_SET_MISMATCH"],
  ["a missing module", (folder) => rmSync(join(folder, "dist/desktop/main.js")), "ENOENT"],
  ["a source that was edited after the build", append("src/main.ts"), "BUILD_SOURCE_MISMATCH"],
  ["a further module", add("dist/server/old.js"), "BUILD_SOURCE_MISMATCH"],
  ["another version's manifest", rewrite(() => ({ version: "0.9.0" })), "BUILD_IDENTITY_INVALID"],
  ["a manifest with another list", rewrite(() => ({ assets: {} })), "BUILD_MANIFEST_MISMATCH"],
  [
    "a module that is a link",
    (folder) => {
      // Both modules have the same content in FILES, so size and digest would fit through the
      // link. It has to be refused for being a link.
      rmSync(join(folder, "dist/desktop/main.js"));
      symlinkSync(join(folder, "dist/server/server.js"), join(folder, "dist/desktop/main.js"));
    },
    "BUILD_FILE_INVALID",
  ],
];
test.each(refused)("%s stops the start", (_what, change, code) => {
  const folder = build();
  change(folder);
  expect(() => verifyBuild(join(folder, "dist"), false, "1.0.0")).toThrow(code);
});

test("a packaged build has no sources to match", () => {
  const folder = build();
  // Without the sources a new snapshot can't match, so this passes only if `true` skips that step.
  rmSync(join(folder, "src"), { recursive: true });
  expect(verifyBuild(join(folder, "dist"), true, "1.0.0").buildId).toMatch(/^[0-9a-f]{32}$/);
});

test("a manifest can't name files outside of its build", () => {
  // A valid entry, so that the name alone is at fault.
  const entry = { bytes: 0, sha256: "a".repeat(64) };
  for (const name of ["../x", "/x", "a//x", "a/./x", "a\\x", "c:x"]) {
    // The assets are validated before the snapshot is used, so an empty object will do for it.
    expect(() => createManifest({} as BuildManifest, { [name]: entry })).toThrow("BUILD_PATH_INVALID");
  }
  expect(() => createManifest({} as BuildManifest, { a: entry, A: entry })).toThrow("BUILD_DUPLICATE_PATH");
});
