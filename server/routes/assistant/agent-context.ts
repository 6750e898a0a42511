import type { Database } from "better-sqlite3";
import type { Express } from "express";
import { parseArr } from "../../db/asset-record.ts";
import type { RouteContext } from "../../route-context.ts";
import { createAgentOpenApi } from "./agent-openapi.ts";

const DESCRIPTIONS: ReadonlyMap<string, string> = new Map([
  ["search_models", "Search the model library"],
  ["get_model", "Get model details"],
  ["update_model", "Update model information"],
  ["create_model", "Create a model entry"],
  ["delete_model", "Soft-delete a model"],
  ["get_stats", "Get library statistics"],
  ["find_duplicates", "Find duplicate models"],
  ["list_collections", "List all collections"],
]);

const ENDPOINTS = {
  search: "GET /api/models?q=...&tags=...&source=...&rating=...",
  getModel: "GET /api/models/:id",
  tools: "POST /api/agent/tools/:name",
  preview: "POST /api/agent/tools/:name/preview",
  confirm: "POST /api/agent/tools/:name/confirm",
  undo: "POST /api/agent/undo",
  toolLogs: "GET /api/agent/tool-logs",
  assetWriteAudit: "GET /api/agent/asset-write-audit",
  events: "GET /api/events/stream",
  workflowRuns: "GET /api/workflow/runs",
  workflowRun: "GET /api/workflow/runs/:id",
  workflowProgress: "GET /api/workflow/runs/:id/progress",
  context: "GET /api/agent/context",
  openapi: "GET /api/openapi.json",
};

/** Introduces the library to outside agents: what is in it, and how they ask for more. */
export function registerAgentContextRoutes(
  app: Express,
  { db, BUILTIN_TOOLS, PORT }: Pick<RouteContext, "db" | "BUILTIN_TOOLS" | "PORT">,
): void {
  app.get("/api/agent/context", (_req, res) => {
    res.json({
      library: countLibrary(db),
      recentModels: listNewest(db),
      collections: db.prepare("SELECT id, name, type FROM collections ORDER BY name").all(),
      topTags: db
        .prepare("SELECT tag, COUNT(*) AS count FROM model_tags GROUP BY tag ORDER BY count DESC LIMIT 20")
        .all(),
      availableTools: [...BUILTIN_TOOLS.keys()].map((name) => ({ name, description: DESCRIPTIONS.get(name) ?? name })),
      apiVersion: "2.0",
      endpoints: ENDPOINTS,
    });
  });

  app.get("/api/openapi.json", (_req, res) => {
    res.json(createAgentOpenApi(PORT));
  });
}

function countLibrary(db: Database): unknown {
  return db
    .prepare(`
      SELECT COUNT(*) AS total,
        COUNT(*) FILTER (WHERE source = 'makerworld') AS makerworld,
        COUNT(*) FILTER (WHERE source = 'printables') AS printables,
        COUNT(*) FILTER (WHERE source = 'local') AS local_count,
        COUNT(*) FILTER (WHERE files <> '[]') AS withFiles,
        COUNT(*) FILTER (WHERE rating >= 4) AS highRated
      FROM models
      WHERE deleted = 0
    `)
    .get();
}

function listNewest(db: Database): unknown[] {
  return db
    .prepare<[], { tags: string | null }>(`
      SELECT id, name, tags, source, rating, addedAt FROM models
      WHERE +deleted = 0 -- else all live assets would be fetched and sorted
      ORDER BY addedAt DESC
      LIMIT 10
    `)
    .all()
    .map((model) => ({ ...model, tags: parseArr(model.tags) }));
}
