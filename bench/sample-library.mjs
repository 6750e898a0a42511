// Fills an empty data folder with made-up assets, for whatever is measured beside it.
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { generateModelCode } from "../dist/server/db/asset-code.js";
import { modelToRow } from "../dist/server/db/asset-record.js";
import { openLibrary } from "../dist/server/db/library.js";
import { createMirrorWriter } from "../dist/server/db/mirror-rows.js";

const WORDS = "dragon castle gear bracket vase tower ship cat helmet lamp box hook clip stand mount ring".split(" ");

/** `covers` are the names of files in the covers folder; without any, assets only claim to have one. */
export async function createSampleLibrary(dataDir, { assets, covers = [null, "cover.png", "cover.png"] }) {
  const db = await openLibrary({
    databasePath: join(dataDir, "plivora.db"),
    backupDir: join(dataDir, "backups"),
    legacyPath: join(dataDir, "db.json"),
    metadataDir: join(dataDir, "metadata"),
    modelToRow,
    generateModelCode,
  });
  db.pragma("cache_size = -1000000"); // a million assets take far longer when every index has to be read again and again
  const columns = Object.keys(modelToRow({}));
  const addModel = db.prepare(`
    INSERT INTO models (${columns.join(", ")}) VALUES (${columns.map((column) => `@${column}`).join(", ")})
  `);
  const { addMissingMirrors } = createMirrorWriter(db);
  mkdirSync(join(dataDir, "metadata"));
  db.transaction(() => {
    for (let number = 0; number < assets; number++) {
      const asset = { ...makeAsset(number), cover: pick(...covers) };
      addModel.run(modelToRow(asset));
      addMissingMirrors(asset);
      // Every asset has a sidecar, and the server would write those that are missing while it is measured.
      writeFileSync(join(dataDir, "metadata", `${asset.id}.json`), '{"version":1}');
    }
  })();
  db.close();
}

function makeAsset(number) {
  const files = Array.from({ length: pick(1, 2, 3) }, (_, index) => {
    const name = `${pick(...WORDS)}-${index}.${pick("stl", "3mf", "png", "pdf", "obj")}`;
    // None lies on the disk; a server that believed so would report every asset as broken while it is measured.
    return { name, localName: name, url: null, size: pick(1e4, 1e6, 1e7), downloaded: false };
  });
  return {
    id: crypto.randomUUID(),
    code: `3D-${String(number).padStart(8, "0")}`,
    name: `${pick(...WORDS)} ${pick(...WORDS)} ${number}`,
    notes: `A ${pick(...WORDS)} with a ${pick(...WORDS)}. `.repeat(5),
    source: pick("local", "local", "site-a", "site-b"),
    folder: `folder-${number}`,
    rating: pick(0, 1, 2, 3, 4, 5),
    addedAt: new Date(1.6e12 + Math.floor(Math.random() * 1e11)).toISOString(),
    deleted: Math.random() < 0.03,
    assetType: pick("3d_model", "3d_model", "3d_model", "image", "document"),
    volumeCm3: Math.random() * 100,
    dimensions: { x: 10, y: 20, z: 30, mm: true },
    tags: [pick(...WORDS), pick(...WORDS)],
    files,
  };
}

function pick(...values) {
  return values[Math.floor(Math.random() * values.length)];
}
