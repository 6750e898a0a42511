import { existsSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { openTestDesktop } from "../testing/desktop.ts";
import { createTestFolder, putFile } from "../testing/folders.ts";
import { setupExtensionIPC } from "./extensions.ts";

const denied = { ok: false, error: "This operation is only available from the Plivora main window." };

test("an extension goes with its folder, unless that could take other files along", async () => {
  vi.spyOn(console, "log").mockImplementation(() => {});
  const { context, folders, call } = await openTestDesktop();
  const root = join(folders.data, "extensions");
  const outside = createTestFolder();
  putFile(join(root, "plain/manifest.json"));
  putFile(join(root, "plain/lib/a.js"));
  putFile(join(root, "linked/manifest.json"));
  symlinkSync(outside, join(root, "linked/out"));
  putFile(join(root, "manifest.json"));
  symlinkSync(root, join(root, "all"));

  await setupExtensionIPC(context)!.loadLocalExtensions();
  expect(await call("uninstall-extension", "plain")).toEqual({ ok: true });
  expect(existsSync(join(root, "plain"))).toBe(false);
  expect(await call("uninstall-extension", "linked")).toEqual({ ok: false, error: "EXTENSION_TREE_ESCAPE" });
  expect(await call("uninstall-extension", "all")).toMatchObject({ error: expect.stringContaining("safety checks") });
  expect([outside, join(root, "linked/manifest.json")].every((path) => existsSync(path))).toBe(true);
  expect(await call("list-extensions")).toMatchObject([
    { id: "all", path: join(root, "all") },
    { id: "linked", path: join(root, "linked") },
  ]);
});

test("nobody can bring in a new one, not even the main window", async () => {
  const { context, call } = await openTestDesktop();
  setupExtensionIPC(context);
  for (const channel of ["install-extension", "load-extension"]) {
    expect(await call(channel, createTestFolder())).toEqual(denied);
  }
});
