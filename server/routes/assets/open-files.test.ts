import { chmodSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { openAssetLibrary, serveToCaller } from "../../../testing/asset-library.ts";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { registerOpenFileRoutes } from "./open-files.ts";

/** Notes what the system is asked to open, in the place of its own programs. */
async function startOpening() {
  const library = openAssetLibrary();
  const folder = createTestFolder();
  const notes = join(folder, "opened");
  chmodSync(putFile(join(folder, "xdg-open"), `#!/bin/sh\nprintf '%s\\n' "$#" "$1" >'${notes}'\n`), 0o755);
  vi.stubEnv("PATH", folder);
  const csrfGuard = library.localOnly;
  const ask = await serveToCaller((app) => registerOpenFileRoutes(app, { ...library, csrfGuard }));
  const opened = () => vi.waitFor(() => readFileSync(notes, "utf8").match(/^1\n(.*)\n$/)![1]);
  return { ...library, ask, opened };
}

test.runIf(process.platform === "linux")("a file is opened by its name alone, whatever stands in it", async () => {
  const { DIRS, ask, opened } = await startOpening();
  const localName = "a; touch $(b) & 'c'.stl";
  const path = putFile(join(DIRS.downloads, "dragon", localName));
  expect((await ask("POST /api/open-file", { folder: "dragon", localName })).body).toEqual({ success: true });
  expect(await opened()).toBe(path);
  vi.stubEnv("PATH", "/nowhere");
  expect((await ask("POST /api/open-file", { folder: "dragon", localName })).status).toBe(500);
  vi.unstubAllEnvs();
});

const folders = [
  { query: "?folder=dragon", opens: "dragon" },
  { query: "?folder=dragon&file=a.stl", opens: "dragon" },
  { query: "?folder=unknown", opens: "" },
  { query: "?folder=dragon/a.stl", opens: "" },
  { query: "?file=..", opens: "" },
];
for (const { query, opens } of folders) {
  test.runIf(process.platform === "linux")(`${query} shows the folder "${opens}" of the downloads`, async () => {
    const { DIRS, ask, opened } = await startOpening();
    putFile(join(DIRS.downloads, "dragon/a.stl"));
    expect((await ask(`GET /api/open-folder${query}`)).body).toEqual({ success: true });
    expect(await opened()).toBe(join(DIRS.downloads, opens));
    vi.unstubAllEnvs();
  });
}

test("nothing outside of the library is opened", async () => {
  const { ask } = await startOpening();
  for (const [request, body, status, error] of [
    ["POST /api/open-file", {}, 400, "localName required"],
    ["POST /api/open-file", { localName: "../config.json" }, 400, "Invalid path"],
    ["POST /api/open-file", { folder: "/etc", localName: "passwd" }, 400, "Invalid path"],
    ["POST /api/open-file", { localName: "gone.stl" }, 404, "文件不存在"],
    ["GET /api/open-folder?folder=..", undefined, 400, "Invalid path"],
    ["GET /api/open-folder?folder=a&file=../../b", undefined, 400, "Invalid path"],
  ] as const) {
    expect(await ask(request, body)).toMatchObject({ status, body: { error } });
  }
  vi.unstubAllEnvs();
});
