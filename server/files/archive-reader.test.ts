import { join } from "node:path";
import { crc32 } from "node:zlib";
import { expect, test } from "vitest";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { processorSeconds } from "../../testing/processor-time.ts";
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

  test(`an archive ${way} costs no more when a name leads through thousands of folders`, async () => {
    const bytes = zip({ [`${"a/".repeat(10_000)}b.txt`]: "" });
    expect(await processorSeconds(() => open(bytes))).toBeLessThan(0.5);
  });

  test(`an archive ${way} costs no more when its names are as long as can be, and in no known language`, async () => {
    const names = Array.from({ length: 100 }, (_, index) => `${index}${"/~".repeat(32_000)}`);
    const bytes = zip(Object.fromEntries(names.map((name) => [name, ""])));
    for (let at = 0; at < bytes.length; at++) if (bytes[at] === 0x7e) bytes[at] = 0x80;
    for (let at = bytes.indexOf("PK\x01\x02"); at >= 0; at = bytes.indexOf("PK\x01\x02", at + 1)) bytes[at + 9] = 0;
    expect(await processorSeconds(() => open(bytes))).toBeLessThan(1);
  });

  test(`names ${way} from Windows tools of a Chinese system are readable and stay apart`, async () => {
    const bytes = zip({ "1234.stl": "fish", "5678.stl": "dragon" });
    const stored = { "1234": [0xd3, 0xe3, 0xd3, 0xe3], "5678": [0xc1, 0xfa, 0xc1, 0xfa] };
    for (const [name, code] of Object.entries(stored)) {
      for (let at = bytes.indexOf(name); at >= 0; at = bytes.indexOf(name)) bytes.set(code, at);
    }
    expect((await open(bytes)).entries.map(({ name }) => name)).toEqual(["鱼鱼.stl", "龙龙.stl"]);
  });

  test(`names ${way} are read as their tools write them`, async () => {
    const [bytes, utf8] = [(...codes: number[]) => Buffer.from(codes), (text: string) => Buffer.from(text)];
    const [fish, head] = [bytes(0xd3, 0xe3), bytes(0xcd, 0xb7)];
    const unicodePath = (name: string, stored: Buffer) => {
      const field = Buffer.concat([bytes(0x75, 0x70, 5 + utf8(name).length, 0, 1, 0, 0, 0, 0), utf8(name)]);
      field.writeUInt32LE(crc32(stored), 5);
      return field;
    };
    for (const [names, stored] of [
      // Alone each could also be a Greek or French letter, and none of these others a Chinese one.
      [["头"], [{ name: head }]],
      [["猫/a"], [{ name: bytes(0xc3, 0xa8, 0x2f, 0x61) }]],
      [
        ["Café/é", "é"],
        [{ name: utf8("Café/é") }, { name: utf8("é") }],
      ],
      [["лампа"], [{ name: utf8("лампа") }]],
      [["gương"], [{ name: utf8("gương") }]],
      [["報 v4"], [{ name: bytes(0x88, 0xf3, 0x20, 0x76, 0x34) }]],
      [
        ["鱼鱼", "头头", "尺寸"],
        [{ name: bytes(...fish, ...fish) }, { name: bytes(...head, ...head) }, { name: utf8("尺寸") }],
      ],
      [
        ["Größe", "45°", "ÄÖ", "ção"],
        [
          { name: bytes(0x47, 0x72, 0x94, 0xe1, 0x65) },
          { name: bytes(0x34, 0x35, 0xf8) },
          { name: bytes(0x8e, 0x99) },
          { name: bytes(0x87, 0xc6, 0x6f) },
        ],
      ],
      // Japanese ones aren't known, but their letters never become separators.
      [["僜a"], [{ name: bytes(0x83, 0x5c, 0x61) }]],
      [
        ["鱼Ç", "鱼ü"],
        [{ name: bytes(...fish, 0x80) }, { name: bytes(...fish, 0x81) }],
      ],
      [
        ["鱼鱼", "ͷͷ"],
        [{ name: bytes(...fish, ...fish) }, { name: bytes(...head, ...head), flags: 0x800 }],
      ],
      [
        ["うさぎ", "鱼鱼"],
        [
          { name: fish, extra: unicodePath("うさぎ", fish) },
          { name: bytes(...fish, ...fish), extra: unicodePath("old", fish) },
        ],
      ],
    ] as const) {
      const archive = await open(zipWithNames(stored));
      expect(archive.entries.map(({ name }) => name)).toEqual(names);
    }
    const archive = await open(zipWithNames([{ name: bytes(0x54, 0x81, 0x72) }]));
    expect(archive.find("T乺"), "by its name in a former release").toBe(archive.find("Tür"));
    expect(archive.find("Tür")).toBeDefined();
    expect(archive.find("Tor")).toBeUndefined();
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

/** An archive of empty files. */
function zipWithNames(files: readonly { name: Buffer; flags?: number; extra?: Buffer }[]): Buffer {
  const list: Buffer[] = [];
  const content = files.map(({ name, flags = 0, extra = Buffer.alloc(0) }, index) => {
    const facts = Buffer.alloc(26);
    facts.writeUInt16LE(flags, 2);
    facts.writeUInt16LE(name.length, 22);
    const local = Buffer.concat([Buffer.from("PK\x03\x04"), facts, name]);
    facts.writeUInt16LE(extra.length, 24);
    const place = Buffer.alloc(14);
    place.writeUInt32LE(index && files.slice(0, index).reduce((sum, file) => sum + 30 + file.name.length, 0), 10);
    list.push(Buffer.from("PK\x01\x02\x14\x00"), facts, place, name, extra);
    return local;
  });
  const end = Buffer.alloc(18);
  end.writeUInt16LE(files.length, 4);
  end.writeUInt16LE(files.length, 6);
  end.writeUInt32LE(Buffer.concat(list).length, 8);
  end.writeUInt32LE(Buffer.concat(content).length, 12);
  return Buffer.concat([...content, ...list, Buffer.from("PK\x05\x06"), end]);
}
