import { symlinkSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { findBrowser, folderForBrowser } from "./find-browser.ts";

afterEach(() => void vi.unstubAllEnvs());

/** Its folder `bin` is the only one in which commands are looked for. */
function useNewHome(): string {
  const home = createTestFolder();
  vi.stubEnv("HOME", home);
  vi.stubEnv("PATH", join(home, "bin"));
  vi.stubEnv("CHROMIUM_PATH", "");
  return home;
}

test("on a Mac, browsers are found among the user's applications, and one that is named goes first", () => {
  const home = useNewHome();
  const put = (path: string) => putFile(join(home, path));
  expect(findBrowser("darwin")).toBeUndefined();
  const installed = [
    put("bin/chromium"),
    put("Applications/Brave Browser.app/Contents/MacOS/Brave Browser"),
    put("Applications/Google Chrome.app/Contents/MacOS/Google Chrome"),
  ];
  expect(findBrowser("linux")).toBe(installed[0]);
  expect(findBrowser("darwin")).toBe(installed[2]);
  vi.stubEnv("CHROMIUM_PATH", "/mine");
  expect(findBrowser("darwin")).toBe("/mine");
});

test.runIf(process.platform === "linux")("a snap is the last choice, and has a folder of its own", () => {
  const home = useNewHome();
  const userData = join(home, ".local/share/plivora");
  const snapFolder = join(home, "snap/chromium/common/plivora");
  putFile(join(home, "bin/chromium-browser"), 'exec /snap/bin/chromium "$@"');
  expect(folderForBrowser(userData)).toBe(snapFolder);
  symlinkSync(putFile(join(home, "snapd/snap")), join(home, "bin/chromium"));
  expect(folderForBrowser(userData)).toBe(snapFolder);
  const other = putFile(join(home, "bin/microsoft-edge"));
  expect(findBrowser("linux")).toBe(other);
  expect(folderForBrowser(userData)).toBe(userData);
});
