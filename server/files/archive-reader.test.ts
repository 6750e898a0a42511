import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { zip } from "../../testing/samples.ts";
import { openArchive, openLargeArchive } from "./archive-reader.ts";

/** Both ways of opening an archive have to agree. */
const openers = {
  "in memory": async (bytes: Buffer) => openArchive(bytes),
  "on disk": async (bytes: Buffer) => openLargeArchive(putFile(join(createTestFolder(), "a.zip"), bytes)),
};
const TOO_LARGE = { code: "ARCHIVE_ENTRY_SIZE_LIMIT" };

for (const [way, open] of Object.entries(openers)) {
  test(`an archive ${way} lists its entries in order and reads them by their exact names`, async () => {
    const archive = await open(zip({ "z//b.txt": "second", "folder/": "", "../a.txt": "first" }));
    expect(archive.entries.map(({ name, isDirectory }) => [name, isDirectory])).toEqual([
      ["z//b.txt", false],
      ["folder/", true],
      ["../a.txt", false],
    ]);
    expect(String(await archive.find("z//b.txt")?.read(6))).toBe("second");
    expect(await archive.find("folder/")?.read(0)).toHaveLength(0);
    expect(archive.find("z/b.txt")).toBeUndefined();
  });

  test(`an entry ${way} is refused when it says that it is too large, and when it lied`, async () => {
    const bomb = zip({ "bomb.txt": Buffer.alloc(5_000_000) });
    expect(bomb.length).toBeLessThan(10_000);
    const honest = (await open(bomb)).entries[0]!;
    await expect(async () => honest.read(4_999_999)).rejects.toMatchObject({
      ...TOO_LARGE,
      detail: { entryName: "bomb.txt", bytes: 5_000_000, maxBytes: 4_999_999 },
    });
    const liar = (await open(declareSize(bomb, 10))).entries[0]!;
    expect(liar.expandedBytes).toBe(10);
    await expect(async () => liar.read(1000)).rejects.toMatchObject(TOO_LARGE);
  });

  test(`a stored entry ${way} can't hide its size either`, async () => {
    const liar = (await open(declareSize(zip({ "a.txt": "more than it says" }, { stored: true }), 4))).entries[0]!;
    await expect(async () => liar.read(1000)).rejects.toMatchObject(TOO_LARGE);
  });

  test(`a damaged entry ${way} is no content`, async () => {
    const bytes = zip({ "a.txt": "content" }, { stored: true });
    bytes[bytes.indexOf("content")]! ^= 1;
    const entry = (await open(bytes)).entries[0]!;
    await expect(async () => entry.read(1000)).rejects.toThrow();
  });

  test(`names ${way} from Windows tools of a Chinese system are readable and stay apart`, async () => {
    const bytes = zip({ "1234.stl": "fish", "5678.stl": "dragon" });
    const stored = { "1234": [0xd3, 0xe3, 0xd3, 0xe3], "5678": [0xc1, 0xfa, 0xc1, 0xfa] };
    for (const [name, code] of Object.entries(stored)) {
      for (let at = bytes.indexOf(name); at >= 0; at = bytes.indexOf(name)) bytes.set(code, at);
    }
    expect((await open(bytes)).entries.map(({ name }) => name)).toEqual(["鱼鱼.stl", "龙龙.stl"]);
  });

  test(`a long list of entries ${way} is read whole`, async () => {
    const names = Array.from({ length: 2000 }, (_, number) => `${number} ${"a long name ".repeat(number % 9)}.txt`);
    const archive = await open(zip(Object.fromEntries(names.map((name) => [name, name]))));
    expect(archive.entries.map(({ name }) => name)).toEqual(names);
    expect(String(await archive.find(names[1999]!)?.read(1000))).toBe(names[1999]);
  });

  test(`what is no archive fails to open ${way}`, async () => {
    await expect(open(Buffer.from("no archive"))).rejects.toThrow();
  });
}

/** Rewrites the expanded size in the archive's only directory record. */
function declareSize(archive: Buffer, bytes: number): Buffer {
  const changed = Buffer.from(archive);
  changed.writeUInt32LE(bytes, changed.indexOf("PK\u0001\u0002") + 24);
  return changed;
}
