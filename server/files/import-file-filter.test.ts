import { expect, test } from "vitest";
import { isIgnorableImportPath } from "./import-file-filter.ts";

const paths = {
  "photos/__MACOSX/a.stl": true,
  "parts/._a.stl": true,
  "Thumbs.db": true,
  "sub\\Desktop.ini": true,
  ".hidden.stl": false,
  "settings.ini": false,
  "my desktop.ini": false,
};
for (const [path, isIgnorable] of Object.entries(paths)) {
  test(`${path} is ${isIgnorable ? "left out of" : "let into"} the library`, () => {
    expect(isIgnorableImportPath(path)).toBe(isIgnorable);
  });
}
