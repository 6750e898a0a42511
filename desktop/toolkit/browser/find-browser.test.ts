import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { findBrowser } from "./find-browser.ts";

afterEach(() => void vi.unstubAllEnvs());

test("on a Mac, browsers are found among the user's applications, and one that is named goes first", () => {
  const home = createTestFolder();
  vi.stubEnv("HOME", home);
  vi.stubEnv("PATH", join(home, "bin"));
  vi.stubEnv("CHROMIUM_PATH", "");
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
