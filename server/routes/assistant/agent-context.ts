import type { Express } from "express";
import { askLibrary } from "../../assets/library-questions.ts";
import type { RouteContext } from "../../route-context.ts";
import { createAgentOpenApi } from "./agent-openapi.ts";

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
  app.get("/api/agent/context", async (_req, res) => {
    res.json({
      ...(await askLibrary(db, "describeLibrary")),
      availableTools: [...BUILTIN_TOOLS].map(([name, { inEnglish = name }]) => ({ name, description: inEnglish })),
      apiVersion: "2.0",
      endpoints: ENDPOINTS,
    });
  });

  app.get("/api/openapi.json", (_req, res) => {
    res.json(createAgentOpenApi(PORT));
  });
}
