import { mkdirSync, readdirSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { serve } from "../../testing/served-app.ts";
import { removeLeftoverStaging } from "../imports/staging-folder.ts";
import { admitDesktop } from "./admission.ts";
import { assertPortFree } from "./port-probe.ts";
import { reentryKey } from "./reentry.ts";

const BUILD = { buildId: "a", version: "1.0.0", sourceSha256: "b", frontendSha256: "c" };

test("a port is free only when nobody listens", async () => {
  const { port } = new URL(await serve(() => {}));
  // On a busy machine a look may take longer than it is given.
  await vi.waitFor(() => expect(assertPortFree(Number(port))).rejects.toThrow("DESKTOP_PORT_OCCUPIED"));
  await vi.waitFor(() => assertPortFree(1));
});

test.each([{ PORT: "8080" }, { PLIVORA_HOST: "0.0.0.0" }, { PLIVORA_DEV_PAGE: "1" }])(
  "the window has no place in the environment %o",
  async (env) => {
    const launch = { application: "/", packaged: false, version: "", port: 1, acquireLock: async () => true };
    await expect(admitDesktop({ ...launch, env })).rejects.toThrow("DESKTOP_ENVIRONMENT_UNVERIFIED");
  },
);

test("launches have the same key for the same folders, whether or not they exist yet", () => {
  const folder = createTestFolder();
  const keyFor = (data: string) =>
    reentryKey(BUILD, { profile: folder, data: join(folder, data), application: folder });
  const before = keyFor("new/library");
  mkdirSync(join(folder, "new/library"), { recursive: true });
  symlinkSync(join(folder, "new"), join(folder, "link"));
  expect(keyFor("new/library")).toBe(before);
  expect(keyFor("link/library")).toBe(before);
  expect(keyFor("other")).not.toBe(before);
});

test("only our own staging folders are removed", () => {
  const [temp, data] = [createTestFolder(), createTestFolder()];
  const others = ["plivora-drag", "plivora-watch-notes", "plivora.txt"];
  for (const folder of [temp, join(data, "import-staging")]) {
    for (const name of ["plivora-local-import-aB3xYz", "plivora-watch-000000", ...others]) {
      putFile(join(folder, name, "x"));
    }
  }
  removeLeftoverStaging({ temp, data });
  expect(readdirSync(temp)).toEqual(others);
  expect(readdirSync(join(data, "import-staging"))).toEqual(others);
  removeLeftoverStaging({ temp, data: createTestFolder() }); // most libraries have no such folder
});

test.skipIf(process.platform === "win32")("staging of another account is left alone where all share a folder", () => {
  const [temp, data] = [createTestFolder(), createTestFolder()];
  const name = "plivora-watch-000000";
  for (const folder of [temp, join(data, "import-staging")]) putFile(join(folder, name, "x"));
  onTestFinished(() => void vi.restoreAllMocks());
  vi.spyOn(process, "getuid").mockReturnValue(12345);
  removeLeftoverStaging({ temp, data });
  expect(readdirSync(temp)).toEqual([name]);
  expect(readdirSync(join(data, "import-staging"))).toEqual([]); // some disks name another owner for all that lies there
});
