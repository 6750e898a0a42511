import { renameSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { writePlugin } from "../../testing/plugin-package.ts";
import { createPluginDiscovery } from "./plugin-discovery.ts";

function openFolders() {
  const data = createTestFolder();
  const app = createTestFolder();
  const put = (root: string, folder: string, manifest: object) =>
    writePlugin(join(root, "renderer-plugins", folder), { manifest });
  return { data, app, put, discovery: createPluginDiscovery(data, app) };
}

test("the user's plug-ins stand in for built-in ones, but never for the shipped connector", () => {
  const { data, app, put, discovery } = openFolders();
  put(app, "tidier", { id: "tidier" });
  put(app, "makerworld", { id: "makerworld" });
  put(data, "mine", { id: "tidier" });
  put(data, "fake", { id: "makerworld" });
  put(data, "Beta", { id: "Beta" });
  put(data, "alpha", { id: "alpha" });
  const found = discovery.list().map(({ id, source, dirName }) => [id, source, dirName]);
  expect(found).toEqual([
    ["alpha", "user", "alpha"],
    ["Beta", "user", "Beta"],
    ["makerworld", "builtin", "makerworld"],
    ["tidier", "user", "mine"],
  ]);
});

test("what is no whole plug-in is passed over, and so is what an installation left behind", () => {
  const { data, put, discovery } = openFolders();
  expect(discovery.list()).toEqual([]);
  const plugins = join(data, "renderer-plugins");
  put(data, ".__backup_tidier", {});
  put(data, ".__stage_tidier", {});
  put(data, "__tmp_tidier", {});
  put(data, "nameless", { id: "bad id" });
  put(data, "numbered", { id: 5 });
  putFile(join(plugins, "broken", "manifest.json"), "{");
  putFile(join(plugins, "empty", "main.js"));
  putFile(join(plugins, "file"));
  symlinkSync(writePlugin(createTestFolder()), join(plugins, "link"));
  expect(discovery.list()).toEqual([]);
  expect([discovery.find("../tidier"), discovery.find("tidier"), discovery.find(undefined)]).toEqual([
    null,
    null,
    null,
  ]);
});

test("an installed, changed or removed plug-in counts at once", () => {
  const { data, put, discovery } = openFolders();
  const folder = put(data, "tidier", { version: "1.0.0" });
  const version = () => discovery.find("tidier")?.manifest.version;
  expect(version()).toBe("1.0.0");
  renameSync(put(data, "new", { version: "2.0.0" }), `${folder}-new`);
  rmSync(folder, { recursive: true });
  expect(version()).toBe("2.0.0");
  writeFileSync(join(`${folder}-new`, "manifest.json"), "{}");
  expect(version()).toBeUndefined();
});
