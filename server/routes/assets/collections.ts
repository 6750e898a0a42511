import type { Express } from "express";
import {
  arrangeCollections,
  createCollection,
  deleteCollection,
  editCollection,
  findCollection,
  findParentObstacle,
  listCollections,
} from "../../assets/collections/collections.ts";
import type { RouteContext } from "../../route-context.ts";
import { bodyList, bodyText } from "../body-values.ts";

type Context = Pick<RouteContext, "db" | "emitEvent" | "auditLog" | "recordPluginAssetWrite" | "writeMetadata">;

export function registerCollectionRoutes(app: Express, ctx: Context): void {
  app.get("/api/collections", (_req, res) => {
    res.json(listCollections(ctx.db));
  });

  app.post("/api/collections", ({ body, actor }, res) => {
    const name = bodyText(body, "name");
    if (!name) {
      res.status(400).json({ error: "name required" });
      return;
    }
    const wanted = {
      name,
      color: bodyText(body, "color"),
      parentId: bodyText(body, "parentId"),
      type: bodyText(body, "type"),
      rules: bodyList(body, "rules"),
    };
    res.json(createCollection(ctx, wanted, actor));
  });

  app.post("/api/collections/reorder", ({ body, actor }, res) => {
    const ids = bodyList(body, "ids");
    if (!ids?.length) {
      res.status(400).json({ error: "ids required" });
      return;
    }
    arrangeCollections(ctx, ids, actor);
    res.json({ success: true });
  });

  app.patch("/api/collections/:id", ({ params, body, actor }, res) => {
    const collection = findCollection(ctx.db, params.id);
    const obstacle = findParentObstacle(ctx.db, params.id, body.parentId);
    if (!collection) res.status(404).json({ error: "Not found" });
    else if (obstacle) res.status(400).json({ error: obstacle });
    else res.json(editCollection(ctx, collection, readChange(body), actor));
  });

  app.delete("/api/collections/:id", async ({ params, actor }, res) => {
    const collection = findCollection(ctx.db, params.id);
    if (!collection) {
      res.status(404).json({ error: "Not found" });
      return;
    }
    await deleteCollection(ctx, collection, actor);
    res.json({ success: true });
  });
}

function readChange(body: Record<string, unknown>) {
  const { name, color, parentId, pinned } = body;
  return {
    name,
    color,
    parentId,
    pinned: pinned === undefined ? undefined : Boolean(pinned),
    // Nothing else is a list of rules, and the smart views go through them.
    rules: body.rules === undefined ? undefined : (bodyList(body, "rules") ?? []),
  };
}
