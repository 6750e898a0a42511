import { symlinkSync } from "node:fs";
import { join } from "node:path";
import type { Database } from "better-sqlite3";
import { expect, test } from "vitest";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { loadSqliteVecExtension } from "./vector-extension.ts";

const LIBRARY = join("node_modules", "sqlite-vec-windows-x64", "vec0.dll");

/** Answers which file is loaded for a program packed into an archive, or "by the package". */
function load(archive: string, reportedPath: string, arch = "x64"): string {
  const loaded: string[] = [];
  const db = { loadExtension: (path: string) => loaded.push(path) } as unknown as Database;
  const vec = { getLoadablePath: () => reportedPath, load: () => void loaded.push("by the package") };
  loadSqliteVecExtension(db, vec, { platform: "win32", arch, programFolder: join(archive, "dist", "server", "db") });
  return loaded.join();
}

test("out of a packed program, only the copy beside its archive is loaded", () => {
  const folder = createTestFolder();
  const archive = join(folder, "app.asar");
  const unpacked = join(`${archive}.unpacked`, LIBRARY);
  expect(load(folder, "anything")).toBe("by the package");
  expect(load(archive, "anything", "arm64")).toBe("by the package");
  expect(() => load(archive, join(folder, "vec0.dll"))).toThrow("SQLITE_VEC_PACKAGED_PATH_MISMATCH");
  expect(() => load(archive, join(archive, LIBRARY))).toThrow("SQLITE_VEC_PACKAGED_FILE_INVALID");
  putFile(unpacked);
  expect(load(archive, join(archive, LIBRARY))).toBe(unpacked);

  const other = join(folder, "other.asar");
  const link = join(`${other}.unpacked`, LIBRARY);
  putFile(join(link, "..", "readme"));
  symlinkSync(unpacked, link);
  expect(() => load(other, join(other, LIBRARY))).toThrow("SQLITE_VEC_PACKAGED_FILE_INVALID");
});
