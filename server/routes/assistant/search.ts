/*
 * Answers two searches over the assets: one hands a query in plain words to a language model and
 * returns the parameters and assets that come of it, the other turns the query into a vector and
 * looks for similar assets. Both refuse an empty query with 400 and absent settings with 503
 * before the work starts, and turn errors of the work itself into 500.
 */
import type { Express } from "express";
import { Failure } from "../../../common/failure.ts";
import { numberOf } from "../../../common/product/loose-values.ts";
import { findDescribed } from "../../assistant/search/described-search.ts";
import { readEmbeddingConfig } from "../../assistant/search/embedding-config.ts";
import { parseArr } from "../../db/asset-record.ts";
import type { RouteContext } from "../../route-context.ts";
import { bodyText } from "../body-values.ts";
import { queryLimit, queryText } from "../query-values.ts";

type Context = Pick<RouteContext, "db" | "readConfig" | "appLog" | "languageModel" | "assetVectors">;

/** The most that the vector extension finds at once. */
const MAX_SIMILAR = 4096;
const NO_SERVICE = "Embedding service unavailable (check Ollama endpoint in settings)";
const NOT_CONFIGURED = "NL query not configured. Set aiEndpoint or ollamaEndpoint in settings.";

/** Finds assets by a description in plain words, and by what they mean. */
export function registerSearchRoutes(app: Express, ctx: Context): void {
  const { db, readConfig, appLog, languageModel, assetVectors } = ctx;

  app.post("/api/search/nl", async ({ body }, res) => {
    const q = requireText(bodyText(body, "q"));
    const { nlQueryEnabled, aiEndpoint, ollamaEndpoint } = readConfig();
    // One of the three settings is enough to go on, so the 503 needs the flag and both endpoints
    // to be unset.
    if (!nlQueryEnabled && !aiEndpoint && !ollamaEndpoint) throw new Failure(503, NOT_CONFIGURED);
    try {
      const { params, models } = await findDescribed({ db, callLLM: languageModel.callLLM }, q);
      res.json({ nl_query: q, parsed_params: params, models, total: models.length });
    } catch (error) {
      const { message } = error as Error;
      appLog("error", `NL search error: ${message}`);
      throw new Failure(500, message);
    }
  });

  app.get("/api/search/semantic", async ({ query }, res) => {
    const q = requireText(queryText(query, "q"));
    const config = readEmbeddingConfig(db);
    if (!config) throw new Failure(503, "Embedding not configured");
    const limit = queryLimit(query, { usual: 20, most: MAX_SIMILAR });
    // `??` keeps a threshold of 0, which `||` would replace by 0.6.
    const threshold = numberOf(queryText(query, "threshold")) ?? 0.6;
    try {
      const vector = await languageModel.getEmbedding(q, { endpoint: config.modelUrl, model: config.modelName });
      const found = await assetVectors.findSimilar(vector, { limit, threshold });
      const results = found.map(({ tags, ...asset }) => ({ ...asset, tags: parseArr(tags) }));
      const method = assetVectors.isExtensionLoaded ? "sqlite-vec" : "js-cosine";
      res.json({ query: q, results, count: results.length, method });
    } catch (error) {
      const { message, code } = error as NodeJS.ErrnoException;
      // Node can reject a failed connection with an empty message and just a code such as
      // ECONNREFUSED, so the code comes second and the fixed text last.
      throw new Failure(500, message || code || NO_SERVICE);
    }
  });
}

function requireText(q: string | undefined): string {
  // An empty string is refused like an absent one.
  if (!q) throw new Failure(400, "q required");
  return q;
}
