/*
 * Binds a general folder reader to the limits and error codes of a build, and checks lists that
 * map a path to a size and a digest. validateFiles judges such a list by itself, without touching
 * the disk. verifyFiles runs it first, then reads each listed file below a root and compares.
 */
import { isPlainRecord } from "../../common/exact-record.ts";
import { isPlainPath } from "../../common/plain-path.ts";
import { createExactReader, type FileIdentity, type FileMap, HEX } from "../files/exact-folder.ts";

const MAX_FILES = 25_000;
const MAX_BYTES = 2 * 1024 ** 3;

export const { regularPath, fileIdentity, collectFiles } = createExactReader({
  maxEntries: MAX_FILES,
  maxFileBytes: MAX_BYTES,
  maxTotalBytes: MAX_BYTES,
  isGoodPath: isPlainPath,
  refusal: (code) => new Error(code),
  codes: {
    path: "BUILD_PATH_INVALID",
    escape: "BUILD_PATH_ESCAPE",
    link: "BUILD_REPARSE",
    folder: "BUILD_DIRECTORY_INVALID",
    file: "BUILD_FILE_INVALID",
    changed: "BUILD_FILE_CHANGED",
    depth: "BUILD_DEPTH_LIMIT",
    entries: "BUILD_FILE_LIMIT",
    fileBytes: "BUILD_BYTE_LIMIT",
    totalBytes: "BUILD_BYTE_LIMIT",
  },
});

export function validateFiles(files: unknown): asserts files is FileMap {
  if (!isPlainRecord(files)) throw new Error("BUILD_MAP_INVALID");
  const names = Object.keys(files);
  // An empty list is refused too, with the same code as one that is too long.
  if (names.length === 0 || names.length > MAX_FILES) throw new Error("BUILD_FILE_LIMIT");
  const seen = new Set<string>();
  let bytes = 0;
  for (const name of names) {
    if (!isPlainPath(name)) throw new Error("BUILD_PATH_INVALID");
    const folded = name.toLowerCase(); // some systems take both names for one file
    if (seen.has(folded)) throw new Error("BUILD_DUPLICATE_PATH");
    seen.add(folded);
    const entry = files[name];
    if (!isFileIdentity(entry)) throw new Error("BUILD_DIGEST_INVALID");
    bytes += entry.bytes;
    // Checked after each addition, so the sum is still small and exact when the next size is
    // added. Exactly 2 GiB passes, one byte more doesn't.
    if (bytes > MAX_BYTES) throw new Error("BUILD_BYTE_LIMIT");
  }
}

/** Fails at the first file that isn't what the map says. */
export function verifyFiles(root: string, files: unknown): void {
  // Comes first so that no unchecked name is joined to the root; it also gives `files` its type
  // for the loop.
  validateFiles(files);
  for (const [name, expected] of Object.entries(files)) {
    const { bytes, sha256 } = fileIdentity(root, name);
    if (bytes !== expected.bytes || sha256 !== expected.sha256) throw new Error("BUILD_FILE_MISMATCH");
  }
}

function isFileIdentity(entry: unknown): entry is FileIdentity {
  if (!isPlainRecord(entry)) return false;
  const { bytes, sha256 } = entry;
  // Zero is a valid size, for empty files. Fractions, NaN and numbers given as text are not.
  return Number.isSafeInteger(bytes) && (bytes as number) >= 0 && typeof sha256 === "string" && HEX.test(sha256);
}
