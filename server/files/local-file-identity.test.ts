import { createHash } from "node:crypto";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import {
  fingerprintLocalBuffer,
  fingerprintLocalFile,
  hashFileSHA256,
  hashLocalFileContent,
} from "./local-file-identity.ts";

const sha256 = (...parts: (string | Buffer)[]) =>
  parts.reduce((hash, part) => hash.update(part), createHash("sha256")).digest("hex");
const bytes = Buffer.alloc(200_000, "abcdefg");

const samples = [
  { size: 0, ranges: [] },
  { size: 65_536, ranges: [[0, 65_536]] },
  {
    size: 65_537,
    ranges: [
      [0, 65_536],
      [1, 65_537],
    ],
  },
  {
    size: 131_073,
    ranges: [
      [0, 65_536],
      [32_768, 98_304],
      [65_537, 131_073],
    ],
  },
];
for (const { size, ranges } of samples) {
  test(`all three fingerprints of ${size} bytes are the same, and the one that libraries store`, async () => {
    const content = bytes.subarray(0, size);
    const path = putFile(join(createTestFolder(), "a.stl"), content);
    const expected = sha256(`${size}:`, ...ranges.map(([from, to]) => bytes.subarray(from, to)));
    expect(await fingerprintLocalFile(path)).toBe(expected);
    expect(hashFileSHA256(path)).toBe(expected);
    expect(fingerprintLocalBuffer(content)).toBe(expected);
  });
}

test("files that differ between the samples share a fingerprint, but not their content hash", async () => {
  const folder = createTestFolder();
  const content = Buffer.alloc(6_000_000);
  const one = putFile(join(folder, "one"), content);
  content[1_000_000] = 1;
  const two = putFile(join(folder, "two"), content);
  expect(hashFileSHA256(one)).toBe(hashFileSHA256(two));
  const [hashOfOne, hashOfTwo] = await Promise.all([one, two].map(hashLocalFileContent));
  expect(hashOfTwo).toBe(sha256(content));
  expect(hashOfOne).not.toBe(hashOfTwo);
});

test("what can't be read has no identity", async () => {
  const folder = createTestFolder();
  for (const path of [folder, join(folder, "missing")]) {
    expect([await fingerprintLocalFile(path), hashFileSHA256(path), await hashLocalFileContent(path)]).toEqual([
      null,
      null,
      null,
    ]);
  }
});
