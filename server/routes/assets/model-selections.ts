import type { Express } from "express";
import {
  countRemaining,
  MAX_EXPORTED_ASSETS,
  readSelection,
  resolveSelection,
} from "../../assets/selections/asset-selection.ts";
import type { RouteContext } from "../../route-context.ts";
import { bodyList } from "../body-values.ts";

/** What is left of the assets that the page remembers. */
export function registerModelSelectionRoutes(
  app: Express,
  { db, localOnly }: Pick<RouteContext, "db" | "localOnly">,
): void {
  app.post("/api/models/export-resolve", localOnly, (req, res) => {
    const ids = readSelection(bodyList(req.body, "ids") ?? []);
    if (ids.length <= MAX_EXPORTED_ASSETS) {
      res.json(resolveSelection(db, ids));
      return;
    }
    res.status(413).json({
      error: `Export asset count ${ids.length} exceeds the supported limit ${MAX_EXPORTED_ASSETS}.`,
      code: "EXPORT_LIMIT_EXCEEDED",
      actual: ids.length,
      maximum: MAX_EXPORTED_ASSETS,
    });
  });

  app.post("/api/models/history-count", (req, res) => {
    res.json({ count: countRemaining(db, bodyList(req.body, "ids") ?? []) });
  });
}
