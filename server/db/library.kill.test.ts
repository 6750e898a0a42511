import { readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import { beforeEach, expect, test, vi } from "vitest";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { killAtRandomMoments } from "../../testing/kill-harness.ts";
import { createTablesOfVersion, libraryOptions } from "../../testing/library.ts";
import { openLibrary } from "./library.ts";

/** Names each asset once it is written, at once: a killed process never prints what it has kept back. */
const OPEN_AND_WRITE_FOR_EVER = `
  import { writeSync } from "node:fs";
  import { generateModelCode } from "./dist/server/db/asset-code.js";
  import { modelToRow } from "./dist/server/db/asset-record.js";
  import { openLibrary } from "./dist/server/db/library.js";
  writeSync(1, "opening\\n");
  const db = await openLibrary({ ...JSON.parse(process.argv[1]), modelToRow, generateModelCode });
  const addAsset = db.prepare("INSERT INTO models (id, notes) VALUES (?, hex(randomblob(2000)))");
  for (let number = 1; ; number++) {
    addAsset.run("new-" + number);
    writeSync(1, "wrote new-" + number + "\\n");
  }
`;

const ids = Array.from({ length: 300 }, (_, number) => `old-${number}`);

beforeEach(() => {
  const log = vi.spyOn(console, "log").mockReturnValue();
  return () => log.mockRestore();
});

const beginnings = [
  { beginning: "taking over db.json", prepare: writeLegacyLibrary },
  { beginning: "migrating an old library", prepare: writeOldLibrary },
];
for (const { beginning, prepare } of beginnings) {
  test(`a process killed while ${beginning} or writing loses no asset`, { timeout: 600_000 }, async () => {
    const folder = createTestFolder();
    prepare(folder);
    await killAtRandomMoments({
      script: OPEN_AND_WRITE_FOR_EVER,
      args: [JSON.stringify(libraryOptions(folder))],
      longestMs: 300,
      check: async ({ output }) => {
        const written = [...output.matchAll(/^wrote (.*)$/gm)].map(([, id]) => id);
        const found = await openAndListAssets(folder);
        expect([...ids, ...written].filter((id) => !found.has(id))).toEqual([]);
        for (const name of readdirSync(folder)) rmSync(join(folder, name), { recursive: true });
        prepare(folder);
      },
    });
  });
}

function writeLegacyLibrary(folder: string): void {
  putFile(join(folder, "db.json"), JSON.stringify({ models: ids.map((id) => ({ id, files: [{ name: "a.stl" }] })) }));
}

function writeOldLibrary(folder: string): void {
  const db = new Database(join(folder, "plivora.db"));
  createTablesOfVersion(db, 4);
  const addAsset = db.prepare("INSERT INTO models (id, files) VALUES (?, ?)");
  db.transaction(() => {
    for (const id of ids) addAsset.run(id, '[{"name":"a.stl"}]');
  })();
  db.close();
}

/** Opening checks the library's integrity. */
async function openAndListAssets(folder: string): Promise<Set<unknown>> {
  const db = await openLibrary(libraryOptions(folder));
  try {
    return new Set(db.prepare("SELECT id FROM models").pluck().all());
  } finally {
    db.close();
  }
}
