import type { Database } from "better-sqlite3";

/** Which model turns assets into vectors, and where it is asked. */
interface EmbeddingConfig {
  id: 1;
  modelName: string;
  modelUrl: string;
  dimensions: number;
  totalCount: number | null;
  updatedAt: string | null;
}

type EmbeddingConfigChanges = Partial<Pick<EmbeddingConfig, "modelName" | "modelUrl" | "dimensions">>;

export function readEmbeddingConfig(db: Database): EmbeddingConfig | undefined {
  return db.prepare<[], EmbeddingConfig>("SELECT * FROM embedding_config WHERE id = 1").get();
}

/** What isn't named stays as it is. Assets keep the vectors that they have. */
export function saveEmbeddingConfig(db: Database, changes: EmbeddingConfigChanges): void {
  db.prepare(`
    UPDATE embedding_config
    SET modelName = ifnull(:modelName, modelName),
      modelUrl = ifnull(:modelUrl, modelUrl),
      dimensions = ifnull(:dimensions, dimensions),
      updatedAt = datetime('now')
    WHERE id = 1
  `).run({ modelName: null, modelUrl: null, dimensions: null, ...changes });
}
