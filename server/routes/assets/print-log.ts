import type { Express } from "express";
import { logPrint, removePrint } from "../../assets/print-log.ts";
import type { RouteContext } from "../../route-context.ts";
import { bodyText } from "../body-values.ts";

type Context = Pick<RouteContext, "db" | "emitEvent" | "auditLog" | "writeMetadata" | "recordPluginAssetWrite">;

export function registerPrintLogRoutes(app: Express, ctx: Context): void {
  app.post("/api/models/:id/print", ({ params, body, actor }, res) => {
    const prints = logPrint(ctx, params.id, readPrint(body), actor);
    if (!prints) {
      res.status(404).json({ error: "Not found" });
      return;
    }
    const { printCount, lastPrintedAt, printHistory: history } = prints;
    res.json({ printCount, lastPrintedAt, history });
  });

  app.delete("/api/models/:id/print/:printId", ({ params, actor }, res) => {
    const prints = removePrint(ctx, params.id, params.printId, actor);
    if (prints) res.json({ success: true, printCount: prints.printCount });
    else res.status(404).json({ error: "Not found" });
  });
}

function readPrint(body: Record<string, unknown>) {
  return {
    material: bodyText(body, "material") ?? "",
    grams: Number(bodyText(body, "grams")) || null,
    note: bodyText(body, "note") ?? "",
    file: bodyText(body, "file") ?? "",
  };
}
