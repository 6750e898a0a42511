import type { Express } from "express";
import { dissolveKit, groupIntoKit } from "../../assets/selections/asset-kits.ts";
import type { RouteContext } from "../../route-context.ts";
import { bodyList, bodyText } from "../body-values.ts";

export function registerModelKitRoutes(app: Express, ctx: Pick<RouteContext, "db" | "auditLog">): void {
  app.post("/api/models/group", ({ body, actor }, res) => {
    const ids = bodyList(body, "ids")?.map(String);
    if (ids?.length) res.json({ ok: true, ...groupIntoKit(ctx, ids, bodyText(body, "groupName"), actor) });
    else res.status(400).json({ error: "ids required" });
  });

  app.delete("/api/models/group/:groupId", ({ params }, res) => {
    res.json({ ok: true, affected: dissolveKit(ctx.db, params.groupId) });
  });
}
