/*
 * Works out which tags assets should have from the words in their names and tags and from the
 * extensions of their files. Both rule tables are parsed once, when the module loads, and are then
 * matched by the same helper with different tests: words anywhere in the text, extensions exactly.
 * Nothing is written here; the stored text goes along with the new list, so that a writer can tell
 * whether the tags changed meanwhile.
 */
import type { Database } from "better-sqlite3";
import { isPlainRecord } from "../../../common/exact-record.ts";
import { type ModelRow, parseArr } from "../../db/asset-record.ts";

/** A tag, and the words of which one makes an asset get it. */
const AUTO_CLASSIFY_RULES = readRules({
  "人物/手办": `figure, bust, character, warrior, knight, wizard, hero, villain, anime, manga, 手办, 人物, 角色, soldier,
    viking, samurai, dnd, miniature, mini, goblin, dwarf, elf, orc, human`,
  "建筑/房屋": `house, building, castle, tower, church, temple, arch, bridge, door, 建筑, 房屋, cabin, dungeon, ruin,
    wall, fence, terrain, tavern, barn, shed, lighthouse, windmill`,
  动物: `dog, cat, bird, fish, dragon, lion, wolf, bear, horse, rabbit, fox, 动物, creature, animal, turtle,
    snake, frog, owl, deer, shark, whale, octopus, spider, insect, dinosaur`,
  "机械/工具": `gear, tool, wrench, hammer, bracket, holder, mount, clip, screw, nut, bolt, hinge, 工具, 支架, 夹, 螺丝,
    mechanical, robot, motor, pulley, spring, ratchet, clamp, vise`,
  "装饰/摆件": `vase, bowl, lamp, planter, pot, sculpture, decoration, ornament, 装饰, 摆件, 花瓶, statue, figurine, art,
    abstract, frame, candle, trophy, keychain, jewelry, ring, pendant`,
  功能件: `case, box, tray, organizer, stand, shelf, hook, adapter, cover, lid, container, storage, 收纳, 盒子, 支撑,
    support, brace, fixture, jig, spacer, bushing, enclosure, dock, charger`,
  "游戏/动漫": `pokemon, mario, zelda, minecraft, fortnite, overwatch, warcraft, gundam, naruto, onepiece, marvel,
    dc, starwars, batman, 动漫, 游戏, goku, pikachu, sonic, kirby, link, master chief, halo, warhammer`,
  交通工具: `car, truck, bus, train, plane, ship, boat, bike, motorcycle, rocket, 汽车, 飞机, 船, vehicle, aircraft,
    tank, spaceship, helicopter, submarine, ufo, fighter, cruiser`,
});

/**
 * These are compared with whole extensions, so "step" and "stp" both have to be listed.
 */
const FILE_KIND_TAGS = readRules({
  "3MF": "3mf",
  STL: "stl",
  STEP: "step, stp",
  说明书: "pdf, docx",
  表格: "xlsx, csv, ods, ptf",
  参考图: "png, jpg, jpeg",
});

/** The live assets that lack such tags: their list as it is stored, and as it should be. */
export function listLackingTags(db: Database): { id: string; stored: string | null; tags: string[] }[] {
  // The unary plus keeps SQLite from choosing an index on deleted for this condition.
  const assets = db.prepare<[], Pick<ModelRow, "id" | "name" | "tags" | "files">>(
    "SELECT id, name, tags, files FROM models WHERE +deleted = 0",
  );
  const lacking: ReturnType<typeof listLackingTags> = [];
  // Rows are read one by one, and only assets that lack something are collected. The connection
  // can't write while the iteration is open, which is why changes are gathered first.
  for (const { id, name, tags: stored, files } of assets.iterate()) {
    const tags = parseArr<string>(stored);
    const missing = findMissingTags({ name, tags, files: parseArr(files).filter(isPlainRecord) });
    // Present tags keep their order, and the missing ones follow in the order of the rules.
    if (missing.length > 0) lacking.push({ id, stored, tags: [...tags, ...missing] });
  }
  return lacking;
}

/** The tags that an asset lacks by the words in its name and its tags, and by the kinds of its files. */
function findMissingTags({
  name,
  tags,
  files,
}: {
  name: string;
  tags: readonly string[];
  files: readonly { name?: unknown }[];
}): string[] {
  // Parts of words count too: "Minimal" holds "mini".
  const text = `${name} ${tags.join(" ")}`.toLowerCase();
  // "Part.STL" gives "stl"; a name without a dot gives the whole name.
  const extensions = new Set(files.map((file) => String(file.name).split(".").at(-1)!.toLowerCase()));
  // "Gear Box" with the file "box.STL" and no tags gets 机械/工具 by "gear", 功能件 by "box" and STL by
  // its extension. A tag that the asset has already is dropped at the end.
  return [
    ...tagsWith(AUTO_CLASSIFY_RULES, (word) => text.includes(word)),
    ...tagsWith(FILE_KIND_TAGS, (extension) => extensions.has(extension)),
  ].filter((tag) => !tags.includes(tag));
}

type Rules = readonly (readonly [tag: string, words: readonly string[]])[];

/**
 * Splits at commas and swallows the line breaks after them, while "master chief" keeps its space.
 * Words must be in lower case, as the text they are sought in is. A list must not end in a comma:
 * that would add an empty word, which every text contains.
 */
function readRules(rules: Readonly<Record<string, string>>): Rules {
  return Object.entries(rules).map(([tag, words]) => [tag, words.split(/,\s*/)]);
}

function tagsWith(rules: Rules, isMet: (word: string) => boolean): string[] {
  return rules.filter(([, words]) => words.some(isMet)).map(([tag]) => tag);
}
