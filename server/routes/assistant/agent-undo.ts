import type { Express } from "express";
import { Failure } from "../../../common/failure.ts";
import { establishedCaller, interactiveUserOnly } from "../../access/caller.ts";
import { undoAuditEntry } from "../../assistant/agent-undo.ts";
import type { RouteContext } from "../../route-context.ts";
import { bodyText } from "../body-values.ts";

type Context = Pick<
  RouteContext,
  | "db"
  | "localOnly"
  | "getModelById"
  | "syncModelTags"
  | "writeMetadata"
  | "auditLog"
  | "recordPluginAssetWrite"
  | "emitEvent"
>;

export function registerAgentUndoRoute(app: Express, ctx: Context): void {
  app.post("/api/agent/undo", ctx.localOnly, interactiveUserOnly("undo an Agent action"), (req, res) => {
    const auditId = bodyText(req.body, "auditId")?.trim();
    if (!auditId) throw new Failure(400, "auditId required");
    res.json(undoAuditEntry(ctx, auditId, establishedCaller(req)));
  });
}
