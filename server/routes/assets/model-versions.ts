import type { Express } from "express";
import { listSnapshots, saveSnapshot } from "../../assets/versions/file-list-snapshots.ts";
import type { RouteContext } from "../../route-context.ts";
import { bodyText } from "../body-values.ts";

type Context = Pick<RouteContext, "db" | "DIRS" | "auditLog" | "writeMetadata">;

export function registerModelVersionRoutes(app: Express, ctx: Context): void {
  app.get("/api/models/versions/:id", ({ params }, res) => {
    const versions = listSnapshots(ctx.db, params.id);
    if (versions) res.json({ versions });
    else res.status(404).json({ error: "not found" });
  });

  app.post("/api/models/versions/:id", async ({ params, body, actor }, res) => {
    const snapshot = { name: bodyText(body, "versionName"), notes: bodyText(body, "notes") };
    res.json({ ok: true, version: await saveSnapshot(ctx, params.id, snapshot, actor) });
  });
}
