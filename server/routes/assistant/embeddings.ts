/*
 * Lets a client queue assets for embedding, follow the progress and change the model that does the
 * work. The trigger puts jobs into the queue and answers without waiting for them, so a client
 * learns from the status when nothing is pending any more. New settings are checked and reduced to
 * the fields that were given, and a new model address passes through settleKeyAddress before it is
 * saved.
 */
import type { Database } from "better-sqlite3";
import type { Express } from "express";
import { Failure } from "../../../common/failure.ts";
import { establishedCaller } from "../../access/caller.ts";
import { readEmbeddingConfig, saveEmbeddingConfig } from "../../assistant/search/embedding-config.ts";
import { EMBEDDING_JOB } from "../../assistant/search/embedding-queue.ts";
import type { RouteContext } from "../../route-context.ts";
import { countPendingJobs } from "../../tasks/job-queue.ts";
import { bodyText } from "../body-values.ts";

type Context = Pick<RouteContext, "db" | "assetVectors" | "embeddingQueue" | "readConfig" | "writeConfig">;

const MAX_DIMENSIONS = 65_536;

/** The vectors by which assets are found by what they mean: made on request, by the model that is set here. */
export function registerEmbeddingRoutes(app: Express, ctx: Context): void {
  const { db, assetVectors, embeddingQueue } = ctx;

  app.post("/api/embed/trigger", ({ body }, res) => {
    const modelId = bodyText(body, "modelId");
    // Whether the asset exists isn't checked here: an unknown id shows up later as a failed job,
    // not in this answer.
    if (modelId) {
      embeddingQueue.addAsset(modelId);
      res.json({ queued: 1 });
      return;
    }
    const queued = embeddingQueue.addMissing();
    res.json({ queued, total: queued });
  });

  app.get("/api/embed/status", (_req, res) => {
    const total = count(db, "models WHERE deleted = 0");
    const embedded = count(db, "model_embeddings");
    // With 2 vectors for 3 assets the coverage is (2 / 3) * 100, so "66.7%". An empty library is
    // answered apart, since 0 / 0 would print "NaN%".
    res.json({
      total,
      embedded,
      pending: countPendingJobs(db, EMBEDDING_JOB),
      coverage: total === 0 ? "0%" : `${((embedded / total) * 100).toFixed(1)}%`,
      config: readEmbeddingConfig(db),
      vecAvailable: assetVectors.isExtensionLoaded,
    });
  });

  app.post("/api/embed/config", (req, res) => {
    const { body } = req;
    const changes = {
      modelName: bodyText(body, "modelName") || undefined,
      modelUrl: bodyText(body, "modelUrl") || undefined,
      dimensions: readDimensions(bodyText(body, "dimensions")),
    };
    // Empty texts have become undefined above and are dropped here, so that they don't overwrite
    // stored values; if nothing is left, the request is refused.
    const given = Object.fromEntries(Object.entries(changes).filter(([, value]) => value !== undefined));
    if (Object.keys(given).length === 0) throw new Failure(400, "No fields provided");
    // This has to come before the saving, because settleKeyAddress may fall back on the modelUrl
    // that is stored until then.
    if (changes.modelUrl) settleKeyAddress(ctx, establishedCaller(req).type === "user" ? changes.modelUrl : undefined);
    saveEmbeddingConfig(db, given);
    res.json({ ok: true, config: readEmbeddingConfig(db) });
  });
}

/** The stored key goes to one address alone, which only the user moves: for others it stays where it went so far. */
function settleKeyAddress({ db, readConfig, writeConfig }: Context, chosenByUser?: string): void {
  const settings = readConfig();
  // An empty endpoint in the settings counts as none, hence || there and not ??.
  const embeddingEndpoint = chosenByUser ?? (settings.embeddingEndpoint || readEmbeddingConfig(db)?.modelUrl);
  if (embeddingEndpoint !== settings.embeddingEndpoint) writeConfig({ ...settings, embeddingEndpoint });
}

function readDimensions(text: string | undefined): number | undefined {
  if (!text) return undefined;
  // parseInt cuts fractions off, so "12.7" gives 12. Text such as "wide" gives NaN, which fails
  // both comparisons and ends in the 400.
  const dimensions = Number.parseInt(text, 10);
  if (dimensions >= 1 && dimensions <= MAX_DIMENSIONS) return dimensions;
  throw new Failure(400, `dimensions must be between 1 and ${MAX_DIMENSIONS}`);
}

function count(db: Database, rows: string): number {
  // The text becomes part of the SQL, since a table name can't be bound as a parameter; both
  // callers pass fixed strings. COUNT(*) yields a row even for an empty table, hence the "!".
  return db.prepare<[], number>(`SELECT COUNT(*) FROM ${rows}`).pluck().get()!;
}
