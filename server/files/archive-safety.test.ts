import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestFolder } from "../../testing/folders.ts";
import { processorSeconds } from "../../testing/processor-time.ts";
import { zip } from "../../testing/samples.ts";
import { type ArchiveEntry, openArchive } from "./archive-reader.ts";
import { extractZipSafely, readSafeZipEntry, validateZipArchive } from "./archive-safety.ts";

const MIB = 1024 * 1024;

function entry(facts: Partial<ArchiveEntry> & { content?: string }): ArchiveEntry {
  const { content = "", ...rest } = facts;
  const read = () => Buffer.from(content);
  return { name: "a.stl", isDirectory: false, expandedBytes: content.length, compressedBytes: 1, read, ...rest };
}

const limits = { maxEntries: 2, maxEntryBytes: 100, maxTotalBytes: 150 };
const refusals = [
  {
    why: "too many entries",
    entries: [entry({}), entry({}), entry({ isDirectory: true })],
    code: "ARCHIVE_ENTRY_LIMIT",
  },
  { why: "a large entry", entries: [entry({ expandedBytes: 101 })], code: "ARCHIVE_ENTRY_SIZE_LIMIT" },
  {
    why: "a large whole",
    entries: [entry({ expandedBytes: 100 }), entry({ expandedBytes: 51 })],
    code: "ARCHIVE_TOTAL_SIZE_LIMIT",
  },
];
for (const { why, entries, code } of refusals) {
  test(`an archive is refused for ${why}`, () => {
    expect(() => validateZipArchive({ entries }, limits)).toThrow(expect.objectContaining({ code }));
  });
}

test("an archive that reaches its limits exactly passes, and folders have no size", () => {
  const entries = [entry({ expandedBytes: 100 }), entry({ name: "b/", isDirectory: true, expandedBytes: 999 })];
  expect(validateZipArchive({ entries }, { ...limits, maxTotalBytes: 100 })).toMatchObject({
    totalBytes: 100,
    entries: [{ name: "a.stl" }, { name: "b", directory: true }],
  });
});

const ratios = [
  { expandedBytes: 16 * MIB, compressedBytes: (16 * MIB) / 1000, passes: true },
  { expandedBytes: 16 * MIB, compressedBytes: (16 * MIB) / 1001, passes: false },
  { expandedBytes: 16 * MIB - 1, compressedBytes: 1, passes: true },
  { expandedBytes: 16 * MIB, compressedBytes: 0, passes: true },
];
for (const { passes, ...sizes } of ratios) {
  test(`${sizes.compressedBytes} bytes that become ${sizes.expandedBytes} ${passes ? "pass" : "are a bomb"}`, () => {
    const validate = () => validateZipArchive({ entries: [entry(sizes)] });
    if (passes) expect(validate).not.toThrow();
    else expect(validate).toThrow(expect.objectContaining({ code: "ARCHIVE_COMPRESSION_RATIO_LIMIT" }));
  });
}

for (const name of ["/a", "C:/a", "c:\\a", "../a", "a/../b", "a\\..\\b", "a//b", "./", ""]) {
  test(`the entry name "${name}" is refused before anything is written`, () => {
    const folder = createTestFolder();
    const entries = [entry({}), entry({ name })];
    expect(() => extractZipSafely({ entries }, join(folder, "out"))).toThrow(
      expect.objectContaining({ code: "ARCHIVE_UNSAFE_PATH" }),
    );
    expect(readdirSync(folder)).toEqual([]);
  });
}

test("extraction writes each entry in its folder and counts what it wrote", () => {
  const folder = createTestFolder();
  const archive = openArchive(zip({ "./a/./b.txt": "one", "empty/": "", "c\\d.txt": "three" }));
  expect(extractZipSafely(archive, folder)).toEqual({ files: 2, bytes: 8 });
  expect(readdirSync(folder).sort()).toEqual(["a", "c", "empty"]);
  expect(readFileSync(join(folder, "a/b.txt"), "utf8")).toBe("one");
  expect(() => extractZipSafely(archive, folder)).toThrow(expect.objectContaining({ code: "EEXIST" }));
  expect(extractZipSafely(archive, folder, { overwrite: true }).files).toBe(2);
});

test("sizes that were understated are counted as they turn out", () => {
  const entries = ["a", "b"].map((name) => entry({ name, expandedBytes: 1, content: "x".repeat(80) }));
  expect(() => extractZipSafely({ entries }, createTestFolder(), limits)).toThrow(
    expect.objectContaining({ code: "ARCHIVE_TOTAL_SIZE_LIMIT", detail: { bytes: 160, maxBytes: 150 } }),
  );
});

test("a folder's entry has no content", () => {
  expect(readSafeZipEntry(entry({ isDirectory: true, content: "x" }))).toHaveLength(0);
});

test("a name of 65,000 slashes costs no more than any other", async () => {
  const archive = { entries: [entry({ name: `a${"/".repeat(65_000)}b` })] };
  const work = await processorSeconds(() => expect(() => validateZipArchive(archive)).toThrow("unsafe entry path"));
  expect(work).toBeLessThan(0.5);
});
