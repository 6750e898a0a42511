import type { Database } from "better-sqlite3";
import { float32ToBuf } from "../../ai/vectors.ts";
import {
  createVectorTable,
  describeVectorTable,
  loadSqliteVecExtension,
  replaceVector,
} from "../../db/vector-extension.ts";
import { createJobRunner } from "../../files/worker-jobs.ts";
import { readEmbeddingConfig } from "./embedding-config.ts";
import { ASSET_VECTORS, type FoundAsset, VECTOR_QUERIES } from "./vector-queries.ts";

type Queries = typeof VECTOR_QUERIES;
/** In the thread, each query gets the library's path in the place of its connection. */
type Jobs = {
  [Name in keyof Queries]: Queries[Name] extends (db: Database, ...input: infer Input) => infer Answer
    ? (databasePath: string, ...input: Input) => Answer
    : never;
};

interface AssetVector {
  id: string;
  vector: Float32Array;
  /** The model that made it, and the width that it should have. */
  modelName: string;
  dimensions: number;
}

export type AssetVectors = ReturnType<typeof createAssetVectors>;

const WORKER = "server/assistant/search/vector-search-worker";
const DAY_MS = 86_400_000;
const USUAL_DIMENSIONS = 768;

const runSearch = createJobRunner<Jobs>(WORKER);
/** Searches don't wait for what nobody waits for. */
const runUnhurried = createJobRunner<Jobs>(WORKER, { timeoutMs: DAY_MS });

/**
 * The vectors that stand for what the assets are about, and the search among them. It runs beside the event loop, unless
 * the library is in memory, where only its own connection can read it. Without the vector extension, all are compared.
 */
export function createAssetVectors(db: Database) {
  const isExtensionLoaded = tryLoadVec(db);
  /** Else all vectors are compared. */
  let isTableReady = isExtensionLoaded && !describeVectorTable(db, ASSET_VECTORS).isOutdated;
  return { isExtensionLoaded, completeTable, store, findSimilar, findLargestCluster };

  /** Has the extension know all vectors, also those from the time before it was there. */
  async function completeTable(): Promise<void> {
    if (!isExtensionLoaded) return;
    if (db.memory) VECTOR_QUERIES.completeVectorTable(db);
    else await runUnhurried("completeVectorTable", db.name);
    isTableReady = true;
  }

  /** Takes the place of the asset's earlier vector. */
  function store({ id, vector, modelName, dimensions }: AssetVector): void {
    const embedding = float32ToBuf(vector);
    db.transaction(() => {
      db.prepare(`
        INSERT OR REPLACE INTO model_embeddings (modelId, embedding, modelName, dimensions, updatedAt)
        VALUES (?, ?, ?, ?, datetime('now'))
      `).run(id, embedding, modelName, dimensions);
      if (isExtensionLoaded) replaceVector(db, ASSET_VECTORS, id, embedding);
    }).immediate();
  }

  /** The assets closest to a vector, the closest first. The threshold only counts without the extension. */
  async function findSimilar(
    vector: Float32Array,
    { limit, threshold }: { limit: number; threshold: number },
  ): Promise<FoundAsset[]> {
    const bytes = float32ToBuf(vector);
    if (isTableReady) {
      try {
        if (db.memory) return VECTOR_QUERIES.findNearest(db, bytes, limit);
        return await runSearch("findNearest", db.name, bytes, limit);
      } catch {
        // A model of another width than the table's was chosen, say; comparing them all still finds something.
      }
    }
    if (db.memory) return VECTOR_QUERIES.scanForSimilar(db, bytes, { limit, threshold });
    return runSearch("scanForSimilar", db.name, bytes, { limit, threshold });
  }

  /** The most assets of a list that are about the same thing. */
  async function findLargestCluster(ids: readonly string[], threshold: number): Promise<string[]> {
    if (db.memory) return VECTOR_QUERIES.findLargestCluster(db, ids, threshold);
    return runUnhurried("findLargestCluster", db.name, ids, threshold);
  }
}

/** Loads the vector extension into the library's connection and makes its table for the assets. */
function tryLoadVec(db: Database): boolean {
  try {
    loadSqliteVecExtension(db);
  } catch (error) {
    const reason = (error as Error).message;
    console.warn(`[Embed] sqlite-vec is not available, the plain cosine scan will be used: ${reason}`);
    return false;
  }
  const dimensions = readEmbeddingConfig(db)?.dimensions || USUAL_DIMENSIONS;
  try {
    createVectorTable(db, ASSET_VECTORS, dimensions);
  } catch {
    // Every search then compares all vectors.
  }
  console.log(`[Embed] sqlite-vec loaded, dims=${dimensions}`);
  return true;
}
