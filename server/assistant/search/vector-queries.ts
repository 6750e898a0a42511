import type { Database } from "better-sqlite3";
import { bufToFloat32, cosineSim } from "../../ai/vectors.ts";
import { addVector, createVectorTable, describeVectorTable, type VectorTable } from "../../db/vector-extension.ts";

/** An asset that is close to what was asked for. */
export interface FoundAsset {
  id: string;
  name: string;
  tags: string | null;
  source: string | null;
  cover: string | null;
  rating: number | null;
  similarity: number;
}

/** What the thread of `vector-search-worker.ts` does. All of it may take long in a large library. */
export const VECTOR_QUERIES = { findNearest, scanForSimilar, findLargestCluster, completeVectorTable };

export const ASSET_VECTORS: VectorTable = { table: "models_vec", key: "model_id" };

const ASSETS_AT_ONCE = 100;
const FEWEST_TO_CLUSTER = 3;

/** The assets whose vectors are nearest to this one, found by the vector extension. */
function findNearest(db: Database, vector: Uint8Array, limit: number): FoundAsset[] {
  // The search itself has to leave out the assets in the trash, or they would take the places of others. It finds nothing
  // at all when it is to look for an asset without a vector.
  return db
    .prepare<[Uint8Array, number], FoundAsset>(`
      WITH nearest AS MATERIALIZED (
        SELECT model_id, distance FROM models_vec
        WHERE embedding MATCH ? AND k = ? AND model_id IN (
          SELECT model_id FROM models_vec CROSS JOIN models ON id = model_id WHERE deleted = 0
        )
      )
      SELECT id, name, tags, source, cover, rating, max(0, 1 - ifnull(distance, 1)) AS similarity
      FROM nearest JOIN models ON id = model_id
      ORDER BY distance
    `)
    .all(vector, limit);
}

/** The same without the extension, by comparing every vector. */
function scanForSimilar(
  db: Database,
  bytes: Uint8Array,
  { limit, threshold }: { limit: number; threshold: number },
): FoundAsset[] {
  const vector = bufToFloat32(bytes);
  const embeddings = db.prepare<[], { id: string; embedding: Buffer }>(`
    SELECT id, embedding
    FROM model_embeddings JOIN models ON id = model_embeddings.modelId
    WHERE deleted = 0
  `);
  const similar: { id: string; similarity: number }[] = [];
  for (const { id, embedding } of embeddings.iterate()) {
    const similarity = cosineSim(bufToFloat32(embedding), vector);
    if (similarity >= threshold) similar.push({ id, similarity });
  }
  const find = db.prepare<[string], Omit<FoundAsset, "similarity">>(
    "SELECT id, name, tags, source, cover, rating FROM models WHERE id = ?",
  );
  return similar
    .sort((one, other) => other.similarity - one.similarity)
    .slice(0, limit)
    .map(({ id, similarity }) => ({ ...find.get(id)!, similarity }));
}

/** The most assets of a list that are all close to one of them, which comes first; none when no two are. */
function findLargestCluster(db: Database, ids: readonly string[], threshold: number): string[] {
  let free = db
    .prepare<[string], { id: string; embedding: Buffer }>(`
      SELECT modelId AS id, embedding FROM model_embeddings
      WHERE modelId IN (SELECT value FROM json_each(?))
      ORDER BY modelId
    `)
    .all(JSON.stringify(ids))
    .map(({ id, embedding }) => ({ id, vector: bufToFloat32(embedding) }));
  if (free.length < FEWEST_TO_CLUSTER) return [];
  let largest: typeof free = [];
  while (free.length > largest.length) {
    const [first] = free;
    const isClose = (one: (typeof free)[number]) => one === first || cosineSim(first!.vector, one.vector) >= threshold;
    const cluster = free.filter(isClose);
    if (cluster.length > largest.length) largest = cluster;
    free = free.filter((one) => !cluster.includes(one));
  }
  return largest.length > 1 ? largest.map(({ id }) => id) : [];
}

/**
 * Adds the vectors that the extension's table lacks, and removes those of assets that are gone. A vector of another width
 * than the table's can't be added. A table in which lengths count is made anew: whatever interrupts that, the vectors
 * themselves are in `model_embeddings`, and the next start goes on.
 */
function completeVectorTable(db: Database): void {
  const { width, isOutdated } = describeVectorTable(db, ASSET_VECTORS);
  if (isOutdated) {
    db.transaction(() => {
      db.exec("DROP TABLE models_vec");
      createVectorTable(db, ASSET_VECTORS, width);
    }).immediate();
  }
  const remove = db.prepare("DELETE FROM models_vec WHERE model_id = ?");
  const gone = db
    .prepare<[], string>("SELECT model_id FROM models_vec WHERE model_id NOT IN (SELECT modelId FROM model_embeddings)")
    .pluck()
    .all();
  changeInPieces(db, gone, (id) => remove.run(id));

  // Looked up again for each: the server goes on storing vectors meanwhile.
  const find = db
    .prepare<{ id: string }, Buffer>(`
      SELECT embedding FROM model_embeddings
      WHERE modelId = :id AND NOT EXISTS (SELECT 1 FROM models_vec WHERE model_id = :id)
    `)
    .pluck();
  const missing = db
    .prepare<[number], string>(`
      SELECT modelId FROM model_embeddings
      WHERE length(embedding) = ? AND modelId NOT IN (SELECT model_id FROM models_vec)
    `)
    .pluck()
    .all(width * Float32Array.BYTES_PER_ELEMENT);
  changeInPieces(db, missing, (id) => {
    const embedding = find.get({ id });
    if (embedding) addVector(db, ASSET_VECTORS, id, embedding);
  });
}

/** Nobody else can write to the library during a transaction, so each one is short. */
function changeInPieces(db: Database, ids: readonly string[], change: (id: string) => void): void {
  const changeSome = db.transaction((some: readonly string[]) => some.forEach(change));
  for (let first = 0; first < ids.length; first += ASSETS_AT_ONCE) {
    changeSome.immediate(ids.slice(first, first + ASSETS_AT_ONCE));
  }
}
