import type { Express } from "express";
import { type BatchRequest, changeBatch } from "../../assets/selections/batch-changes.ts";
import type { RouteContext } from "../../route-context.ts";
import { bodyList, bodyText } from "../body-values.ts";

type Context = Pick<
  RouteContext,
  | "db"
  | "DIRS"
  | "emitEvent"
  | "auditLog"
  | "syncModelTags"
  | "writeMetadata"
  | "deleteMetadata"
  | "recordPluginAssetWrite"
>;

export function registerBatchRoutes(app: Express, ctx: Context): void {
  app.post("/api/batch", async ({ body, actor }, res) => {
    const request = readBatchRequest(body);
    if (request.ids.length === 0) {
      res.status(400).json({ error: "ids required" });
      return;
    }
    const count = await changeBatch(ctx, request, actor);
    if (count === null) res.status(400).json({ error: `Unknown batch action: ${body.action}` });
    else res.json({ success: true, count });
  });
}

function readBatchRequest(body: Record<string, unknown>): BatchRequest {
  const readTags = (name: string) => (bodyList(body, name) ?? []).map(String);
  return {
    action: bodyText(body, "action") ?? "",
    ids: bodyList(body, "ids") ?? [],
    collectionId: bodyTextOrNull(body, "collectionId"),
    addTags: readTags("addTags"),
    removeTags: readTags("removeTags"),
    tags: readTags("tags"),
    rating: readRating(body.setRating),
    colorLabel: bodyTextOrNull(body, "setColorLabel"),
    appendNotes: bodyText(body, "appendNotes"),
  };
}

/** Null is a value here: it takes off what there was. */
function bodyTextOrNull(body: Record<string, unknown>, name: string): string | null | undefined {
  return body[name] === undefined ? undefined : bodyText(body, name) || null;
}

function readRating(value: unknown): number | undefined {
  if (value === undefined || value === null) return undefined;
  return Math.min(5, Math.max(0, Number(value) || 0));
}
