import type { Database } from "better-sqlite3";
import type { LanguageModel } from "../../ai/llm.ts";
import { OUT_OF_TIME, withinTime } from "../../ai/within-time.ts";
import type { AssetServices } from "../../assets/asset-services.ts";
import type { EmitEvent } from "../../core/event-bus.ts";
import { tryParse } from "../../db/asset-record.ts";
import type { JobRow } from "../../tasks/batch-task.ts";
import { addJob, endJob, removePendingJobs, returnBegunJobs } from "../../tasks/job-queue.ts";
import { takeNextJob } from "../../tasks/next-job.ts";
import type { AssetVectors } from "./asset-vectors.ts";
import { readEmbeddingConfig } from "./embedding-config.ts";

interface Services extends Pick<AssetServices, "getModelById"> {
  db: Database;
  emitEvent: EmitEvent;
  languageModel: Pick<LanguageModel, "getEmbedding">;
  assetVectors: Pick<AssetVectors, "store">;
}

export type EmbeddingQueue = ReturnType<typeof createEmbeddingQueue>;

export const EMBEDDING_JOB = "embed_model";
const ASSETS_AT_ONCE = 500;
/** A model that sends a byte now and then would hold up all others. */
const LONGEST_EMBEDDING_MS = 5 * 60_000;

/** Has the language model turn assets into vectors, one after the other, when somebody asks for it. */
export function createEmbeddingQueue(services: Services) {
  const { db, emitEvent, getModelById, languageModel, assetVectors } = services;
  let isRunning = false;
  return { addAsset, addMissing, processEmbedQueue };

  function addAsset(modelId: string): void {
    db.transaction(() => {
      removePendingJobs(db, EMBEDDING_JOB, modelId);
      addJob(db, { type: EMBEDDING_JOB, payload: { modelId } });
    }).immediate();
    void processEmbedQueue();
  }

  /** Takes some of the assets that the chosen model hasn't seen yet; answers how many. */
  function addMissing(): number {
    const addThem = db.transaction(() => {
      removePendingJobs(db, EMBEDDING_JOB);
      const missing = db
        .prepare<[number], string>(`
          SELECT id FROM models
          WHERE deleted = 0 AND id NOT IN (
            SELECT modelId FROM model_embeddings
            WHERE modelName = ifnull((SELECT modelName FROM embedding_config WHERE id = 1), modelName)
          )
          LIMIT ?
        `)
        .pluck()
        .all(ASSETS_AT_ONCE);
      for (const modelId of missing) addJob(db, { type: EMBEDDING_JOB, payload: { modelId } });
      return missing.length;
    });
    const count = addThem.immediate();
    void processEmbedQueue();
    return count;
  }

  /** Works until nothing is left, also of what is added meanwhile. */
  async function processEmbedQueue(): Promise<void> {
    if (isRunning) return;
    isRunning = true;
    try {
      returnBegunJobs(db, EMBEDDING_JOB); // the program ended in the middle of them
      for (let job = takeNextJob(db, EMBEDDING_JOB); job; job = takeNextJob(db, EMBEDDING_JOB)) {
        await runJob(job);
      }
    } catch (error) {
      // After the server has stopped there is nothing to read from.
      if (db.open) console.error("[EmbedQueue]", (error as Error).message);
    } finally {
      isRunning = false;
    }
  }

  async function runJob({ id, payload }: JobRow): Promise<void> {
    const { modelId } = tryParse(payload, { modelId: "" });
    try {
      await embedAsset(modelId);
      endJob(db, id, { status: "done", error: null });
      emitEvent("job.embed_done", "system", "embedder", { modelId });
    } catch (error) {
      endJob(db, id, { status: "error", error: (error as Error).message });
    }
  }

  async function embedAsset(id: string): Promise<void> {
    const asset = getModelById(id);
    if (!asset || asset.deleted) throw new Error(`Model not found: ${id}`);
    const config = readEmbeddingConfig(db); // another model may be chosen while many assets wait
    if (!config) throw new Error("Embedding not configured");
    const { modelUrl: endpoint, modelName: model, dimensions } = config;
    const text = [asset.name, asset.tags.join(", "), asset.notes].filter(Boolean).join("\n");
    const vector = await withinTime(LONGEST_EMBEDDING_MS, () => languageModel.getEmbedding(text, { endpoint, model }));
    if (vector === OUT_OF_TIME) throw new Error("The embedding service takes too long.");
    assetVectors.store({ id, vector, modelName: model, dimensions });
  }
}
