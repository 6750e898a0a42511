import type { Express } from "express";
import { dissolveKit, groupIntoKit } from "../../assets/selections/asset-kits.ts";
import type { RouteContext } from "../../route-context.ts";
import { bodyList, bodyText } from "../body-values.ts";

export function registerModelKitRoutes(app: Express, { db }: Pick<RouteContext, "db">): void {
  app.post("/api/models/group", ({ body }, res) => {
    const ids = bodyList(body, "ids");
    if (ids?.length) res.json({ ok: true, ...groupIntoKit(db, ids, bodyText(body, "groupName")) });
    else res.status(400).json({ error: "ids required" });
  });

  app.delete("/api/models/group/:groupId", ({ params }, res) => {
    res.json({ ok: true, affected: dissolveKit(db, params.groupId) });
  });
}
