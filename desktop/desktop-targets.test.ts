import nodePath from "node:path";
import { expect, test } from "vitest";
import { desktopPathSyntax, desktopPathWithin } from "./desktop-targets.ts";

const { win32, posix } = nodePath;

test("only plain absolute paths pass, links to devices and data streams don't", () => {
  const good = [
    "C:\\models\\a.stl",
    "\\\\?\\C:\\models\\a.stl",
    "\\\\server\\share\\a.stl",
    "\\\\?\\UNC\\server\\a.stl",
  ];
  const bad = [
    "C:a.stl",
    "C:\\models\\..\\a.stl",
    "C:/models/./a.stl",
    "C:\\a.stl:stream",
    "\\\\.\\PhysicalDrive0",
    "\\\\?\\Volume{1}\\a.stl",
    "C:\\a\0.stl",
    " ",
    7,
  ];
  expect(good.filter((path) => !desktopPathSyntax(path, win32))).toEqual([]);
  expect(bad.filter((path) => desktopPathSyntax(path, win32))).toEqual([]);
  expect(["/models/a.stl", "/models/../a.stl", "models/a.stl"].map((path) => desktopPathSyntax(path, posix))).toEqual([
    true,
    false,
    false,
  ]);
});

test("a folder holds itself and what lies beneath, not its neighbours", () => {
  const inside = ["/data/downloads", "/data/Downloads/a/b.stl", "/data/downloads/..b"];
  const outside = ["/data/downloads2/a", "/data", "/data/downloads/../a"];
  expect(inside.filter((path) => !desktopPathWithin("/data/downloads", path))).toEqual([]);
  expect(outside.filter((path) => desktopPathWithin("/data/downloads", path))).toEqual([]);
});
