import { expect, test } from "vitest";
import { browserDownloadFilename, safeBrowserSourceUrl, safeText } from "./download-names.ts";

const LONG = "模型".repeat(200);

test.each([
  ["../../x.stl", "x.stl"],
  ["C:\\models\\a<b>?.stl", "a_b__.stl"],
  [" sig=1 part\n.stl ", "sig=1 part.stl"],
])("%j is saved as %j", (given, name) => {
  expect(browserDownloadFilename(given)).toBe(name);
});

test("a long name is cut to what a disk takes, and is then found again", () => {
  const name = browserDownloadFilename(`${LONG}🐉.stl`);
  expect(Buffer.byteLength(name)).toBeLessThanOrEqual(240);
  expect(name).toMatch(/模型?\.stl$/);
  expect(browserDownloadFilename(name)).toBe(name);
});

test.each([
  ["cookie_cutter_star.stl", "cookie_cutter_star.stl"],
  ["game token-holder.stl", "game token-holder.stl"],
  ["sig=abc.stl", "File"],
  ["token_abcdefghijkl.stl", "File"],
  [" \t ", "File"],
])("%j is shown as %j", (given, shown) => {
  expect(safeText(given, "File")).toBe(shown);
});

test.each([
  ["https://u:p@a.example/designs/12?x=1#y", "https://a.example/designs/12"],
  ["https://a.example/cookie-cutters/token-box", "https://a.example/cookie-cutters/token-box"],
  ["https://a.example/files/Access_Token/abc", "https://a.example/"],
  ["https://a.example/get/token%3Dabc", "https://a.example/"],
  ["blob:https://a.example/1", null],
  ["file:///etc/passwd", null],
  ["nothing", null],
])("of the address %j stays %j", (given, address) => {
  expect(safeBrowserSourceUrl(given)).toBe(address);
});
