/*
 * Answers two POST routes that measure STL files, one for all assets at once and one for a single
 * asset by its id, and turns what the analysis returns into JSON.
 */
import type { Express } from "express";
import { analyzeAllModels, analyzeModel } from "../../formats/stl-analysis.ts";
import type { RouteContext } from "../../route-context.ts";
import { withoutLogRow } from "../without-log-row.ts";

const REASONS = { no_stl: "无 STL 文件", file_missing: "文件不存在" };

/** Measures the STL files of assets when somebody asks for it. */
export function registerStlAnalysisRoutes(app: Express, ctx: Pick<RouteContext, "db" | "DIRS">): void {
  app.post(
    "/api/models/analyze-all",
    withoutLogRow(async (_req, res) => {
      res.json({ ok: true, ...(await analyzeAllModels(ctx)) });
    }),
  );

  app.post(
    "/api/models/analyze/:id",
    withoutLogRow(async ({ params }, res) => {
      const outcome = await analyzeModel(ctx, String(params.id));
      // Nothing means an unknown id; a string is a key of REASONS and goes out with status 200 and
      // ok: false.
      if (!outcome) res.status(404).json({ error: "not found" });
      else if (typeof outcome === "string") res.json({ ok: false, msg: REASONS[outcome] });
      else res.json({ ok: true, ...outcome.report });
    }),
  );
}
