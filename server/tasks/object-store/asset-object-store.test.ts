/*
 * Drives the file-backed store through its public `write` and `read` and then looks at, damages or
 * replaces the files underneath, so that the record format and the refusals are checked together.
 * The first tests follow one object from its name to its file and through many kinds of damage;
 * the next ones take the limits of size and folder. The last runs the built store in a process of
 * its own, kills it, and reads what it left.
 */
import { randomBytes } from "node:crypto";
import { readdirSync, readFileSync, renameSync, rmSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { killAtRandomMoments } from "../../../testing/kill-harness.ts";
import { seededRandom } from "../../../testing/seeded-random.ts";
import { createAssetLocalStoreComposition } from "./asset-local-store-composition.ts";

/**
 * The store gives every failed read this one code and message, so a test that expects it can't
 * tell which check refused.
 */
const unreadable = { code: "asset_object_store_read_failed", message: "Asset object store read failed." };

test("an object has one name and one file, however often it is written", async () => {
  const rootDir = join(createTestFolder(), "a/b");
  const store = createAssetLocalStoreComposition({ rootDir });
  const bytes = Buffer.from("picture");
  const written = store.write({ mediaType: "image/png", bytes });
  // Filled before `write` is awaited: the name below comes out right only if the store copied the
  // bytes before it first gave up control.
  bytes.fill(0); // the caller's bytes are its own again
  const assetId = await written;
  expect(assetId).toBe("sha256-b40ba7c9830c5108ec9c91023c5479baf4188e262da01932a07aeb763eb7a598.png");
  const again = await Promise.all(
    [1, 2, 3].map(() => store.write({ mediaType: "image/png", bytes: Buffer.from("picture") })),
  );
  expect(again).toEqual([assetId, assetId, assetId]);
  expect(readdirSync(rootDir)).toEqual([assetId]);
  // The header takes 8 + 1 + 4 + 32 = 45 bytes, the word "picture" 7.
  expect(statSync(join(rootDir, assetId)).size).toBe(45 + 7);
  expect(await store.read({ assetId })).toEqual({
    assetId,
    mediaType: "image/png",
    bytes: new Uint8Array(Buffer.from("picture")),
  });
  // The media type goes into the digest too, so equal bytes of another type get other digits. The
  // slice takes the 64 of them that follow the seven characters of `sha256-`.
  expect(await store.write({ mediaType: "image/webp", bytes: Buffer.from("picture") })).not.toContain(
    assetId.slice(7, 71),
  );
});

test("a record with any byte changed, cut off or added is refused, and so is one in another's place", async () => {
  const rootDir = createTestFolder();
  const store = createAssetLocalStoreComposition({ rootDir });
  const assetId = await store.write({ mediaType: "image/png", bytes: randomBytes(5_000) });
  const path = join(rootDir, assetId);
  const record = readFileSync(path);
  const random = seededRandom(1);
  // Each of the 45 header bytes once, then 50 places drawn from the whole record.
  const positions = [...Array(45).keys(), ...Array.from({ length: 50 }, () => Math.floor(random() * record.length))];
  const damaged = positions.map((position) => {
    const copy = Buffer.from(record);
    // XOR with a number that isn't zero changes the byte for certain; a plain random byte could
    // equal the old one.
    copy[position]! ^= 1 + Math.floor(random() * 255);
    return copy;
  });
  // The empty content comes last, so the file is empty when the next write finds it.
  for (const content of [...damaged, record.subarray(0, -1), Buffer.concat([record, Buffer.of(0)]), ""]) {
    writeFileSync(path, content);
    await expect(store.read({ assetId })).rejects.toMatchObject(unreadable);
  }

  // The same bytes lead to the same name, so this write puts a whole record in the place of the
  // damaged one.
  await store.write({ mediaType: "image/png", bytes: record.subarray(45) });
  expect((await store.read({ assetId })).bytes).toHaveLength(5_000);
  // The record itself is whole here, but the media type or the digits in these names don't follow
  // from it.
  const others = [assetId.replace("png", "jpg"), `sha256-${"0".repeat(64)}.png`];
  for (const other of others) writeFileSync(join(rootDir, other), record);
  // The link has the right name and leads to a whole record, yet `read` takes only a regular file.
  renameSync(path, join(rootDir, "kept"));
  symlinkSync(join(rootDir, "kept"), path);
  for (const name of [...others, assetId, assetId.toUpperCase(), "kept", "../kept"]) {
    await expect(store.read({ assetId: name })).rejects.toMatchObject(unreadable);
  }
});

test("objects have at least a byte and at most 16 MiB", async () => {
  const store = createAssetLocalStoreComposition({ rootDir: createTestFolder() });
  const write = (size: number) => store.write({ mediaType: "image/jpeg", bytes: Buffer.alloc(size) });
  const assetId = await write(16_777_216);
  expect((await store.read({ assetId })).bytes).toHaveLength(16_777_216);
  // One byte too few and one too many: the store refuses both while it copies the bytes, before
  // the storage is asked.
  for (const size of [0, 16_777_217]) {
    await expect(write(size)).rejects.toMatchObject({ code: "asset_object_store_write_failed" });
  }
});

test("a store needs a real folder, named in the plainest way", async () => {
  const folder = createTestFolder();
  // Put together as text, because `join` would tidy away the `..` and the double slash that are to
  // be refused.
  for (const rootDir of ["pictures", "https://host/pictures", `${folder}/../pictures`, `${folder}//pictures`]) {
    expect(() => createAssetLocalStoreComposition({ rootDir })).toThrow(
      expect.objectContaining({ code: "asset_local_store_composition_invalid" }),
    );
  }
  symlinkSync(folder, join(folder, "link"));
  // Both paths pass when the store is made, which looks only at their text. The write then fails:
  // the link's real path is another one, and a file can't be made a folder.
  for (const rootDir of [join(folder, "link"), putFile(join(folder, "file"))]) {
    const store = createAssetLocalStoreComposition({ rootDir });
    await expect(store.write({ mediaType: "image/png", bytes: Buffer.of(1) })).rejects.toThrow();
  }
});

/** Writes objects of all sizes, several at once. */
const WRITE_FOR_EVER = `
  import { createAssetLocalStoreComposition } from "./dist/server/tasks/object-store/asset-local-store-composition.js";

  const store = createAssetLocalStoreComposition({ rootDir: process.argv[1] });
  const newBytes = () => Buffer.alloc(1 + Math.random() * 500_000, String(Math.random()));
  const writeOne = () => store.write({ mediaType: "image/png", bytes: newBytes() });
  const writeForEver = () => writeOne().then(writeForEver);
  writeOne().then(() => console.log("started"));
  for (let count = 0; count < 3; count++) writeForEver();
`;

test("a killed writer leaves whole records, and else only files that nobody reads", async () => {
  const rootDir = createTestFolder();
  const store = createAssetLocalStoreComposition({ rootDir });
  await killAtRandomMoments({
    script: WRITE_FOR_EVER,
    args: [rootDir],
    longestMs: 100,
    async check({ wasKilled }) {
      expect(wasKilled).toBe(true);
      // A kill before the rename may leave a temporary file, which is no fault.
      const names = readdirSync(rootDir).filter((name) => !name.startsWith(".tmp-"));
      expect(names.length).toBeGreaterThan(0);
      for (const assetId of names) {
        await store.read({ assetId });
        // Removed so that a later check can count only what was written after this one.
        rmSync(join(rootDir, assetId));
      }
    },
  });
});
