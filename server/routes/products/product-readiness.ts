import type { Express, Request } from "express";
import { requireProduct } from "../../products/product-asset.ts";
import { createProductReadiness } from "../../products/readiness/product-readiness.ts";
import type { RouteContext } from "../../route-context.ts";
import { queryLimit, queryText } from "../query-values.ts";

export function registerProductReadinessRoutes(app: Express, ctx: Pick<RouteContext, "db" | "localOnly">): void {
  const readiness = createProductReadiness(ctx.db);

  app.get("/api/product-pack/:id/readiness", ctx.localOnly, ({ params, query }, res) => {
    res.json(readiness.check(requireProduct(ctx.db, String(params.id)), readPlatform(query)));
  });

  app.get("/api/product-pack/:id/readiness/issues", ctx.localOnly, ({ params, query }, res) => {
    const product = requireProduct(ctx.db, String(params.id));
    const platform = readPlatform(query) || "generic";
    const cursor = queryText(query, "cursor") ?? "";
    const limit = queryLimit(query, { usual: 50, most: 200 });
    res.json(readiness.listIssues(product, { platform, cursor, limit }));
  });
}

function readPlatform(query: Request["query"]): string {
  return (queryText(query, "platform") ?? "").trim().toLowerCase();
}
