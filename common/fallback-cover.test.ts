/*
 * Each row is one call with its folder and files, and the exact address expected, or null.
 * Together the rows fix which file wins, how names are encoded in the address and which names give
 * no cover.
 */
import { expect, test } from "vitest";
import { fallbackCoverUrl } from "./fallback-cover.ts";

/**
 * Without a folder "a.jpg" is passed over, as only entries marked as downloaded count on disk
 * then.
 */
const COVERS: [what: string, folder: string | null, files: unknown, url: string | null][] = [
  ["an image in a subfolder", "my set", [{ localName: "sub/a b.PNG" }], "/downloads/my%20set/sub/a%20b.PNG"],
  ["a downloaded image", null, [{ localName: "a.jpg" }, { localName: "b.jpg", downloaded: 1 }], "/downloads/b.jpg"],
  [
    "an image in an archive, after those on disk",
    null,
    [{ archivePath: "/in/a.zip::c.jpg" }, { localName: "b.stl", downloaded: true }],
    "/api/zip-entry?path=%2Fin%2Fa.zip%3A%3Ac.jpg",
  ],
  ["a leftover of macOS", "set", [{ localName: "sub/._a.png" }], null],
  ["a name that climbs out", "set", [{ localName: "../a.png" }, { localName: "c:\\a.png" }], null],
  ["a name with half a character", "set", [{ localName: "\ud800.png" }], "/downloads/set/%EF%BF%BD.png"],
  ["entries that are none", "set", [null, "a.png", { localName: 5 }], null],
  ["no list", "set", null, null],
];

for (const [what, folder, files, url] of COVERS) {
  test(`${what} gives ${url ?? "no cover"}`, () => {
    expect(fallbackCoverUrl(folder, files)).toBe(url);
  });
}
