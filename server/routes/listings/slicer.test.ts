/*
 * Tests slicer detection and the stored preference with small shell scripts in place of real
 * slicers. Each test works in a temporary folder that also poses as the working folder, so
 * settings file and scripts lie side by side. A script leaves a trace when it runs, which lets the
 * last test prove that none was started.
 */
import { chmodSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { openAssetLibrary, serveToCaller } from "../../../testing/asset-library.ts";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { registerSlicerRoutes } from "./slicer.ts";

/** Slicers start slowly on a busy machine. */
const UNHURRIED = { timeout: 300_000 };

/** The settings lie in the working folder. */
async function serveFrom(folder: string, headers?: Record<string, string>) {
  // The working folder is replaced before the routes are registered, because their settings store
  // is created at that moment.
  vi.spyOn(process, "cwd").mockReturnValue(folder);
  onTestFinished(() => void vi.restoreAllMocks());
  return serveToCaller((app) => registerSlicerRoutes(app, openAssetLibrary()), headers);
}

/**
 * The script creates a file called "started" beside itself and prints a version. Without the
 * executable bit it could not be run at all.
 */
function installSlicer(folder: string, name: string): string {
  const path = putFile(join(folder, name), `#!/bin/sh\ntouch "${folder}/started"\necho bambustudio-02.06.00.51\n`);
  chmodSync(path, 0o755);
  return path;
}

test("the user's slicer is kept, and another one can be asked about", UNHURRIED, async () => {
  const folder = createTestFolder();
  const ask = await serveFrom(folder);
  const path = installSlicer(folder, "bambu");
  // The hyphen that the script prints before the number appears as a space in the version.
  const slicer = { type: "bambu", path, version: "bambustudio 02.06.00.51" };
  const config = { customPath: path, useCli: true };
  // useCli is judged by truthiness, so the text "no" is stored as true.
  const saved = await ask("POST /api/slicer/config", { customPath: path, useCli: "no" });
  expect(saved.body).toEqual({ saved: true, config, slicer });
  const file = join(folder, "slicer-config.json");
  expect(readFileSync(file, "utf8")).toBe(JSON.stringify(config, null, 2));
  expect((await ask("GET /api/slicer/detect")).body).toEqual({ found: true, slicer, config });

  const other = installSlicer(folder, "other");
  const { body } = await ask(`GET /api/slicer/detect?path=${encodeURIComponent(other)}`);
  // Both scripts print the same version, so the type follows from the file's name. Asking about
  // another path leaves the stored settings alone.
  expect(body).toMatchObject({ slicer: { type: "orca", path: other }, config });

  // A file edited by hand keeps its additional keys. One that is not valid JSON, as below, gives
  // the defaults and no error.
  writeFileSync(file, `{ "customPath": "${path}", "more": 1 }`);
  expect((await ask("GET /api/slicer/detect")).body).toMatchObject({ slicer, config: { more: 1 } });
  writeFileSync(file, "{");
  expect((await ask("GET /api/slicer/detect")).body.config).toEqual({ customPath: "", useCli: false });
});

test("a page of another site starts no program", async () => {
  const folder = createTestFolder();
  const ask = await serveFrom(folder, { "Sec-Fetch-Site": "cross-site" });
  const path = installSlicer(folder, "slicer");
  const answer = await ask(`GET /api/slicer/detect?path=${encodeURIComponent(path)}`);
  expect(answer).toMatchObject({ status: 403, body: { error: "Forbidden: invalid origin" } });
  // The 403 alone would not show that the script stayed unstarted; the missing trace does.
  expect(() => readFileSync(join(folder, "started"))).toThrow("ENOENT");
});
