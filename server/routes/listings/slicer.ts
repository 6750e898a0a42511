import type { Express } from "express";
import { Failure } from "../../../common/failure.ts";
import { createSlicerConfigStore } from "../../listings/slicing/slicer-config.ts";
import { detectSlicer } from "../../listings/slicing/slicer-detection.ts";
import type { RouteContext } from "../../route-context.ts";
import { bodyText } from "../body-values.ts";
import { queryText } from "../query-values.ts";
import { listingGuard } from "./listing-request.ts";

const foreignPage = () => new Failure(403, "Forbidden: invalid origin");

/** Which slicer there is, and which one the user prefers. */
export function registerSlicerRoutes(app: Express, ctx: Pick<RouteContext, "localOnly">): void {
  const guard = listingGuard(ctx);
  const { loadSlicerConfig, saveSlicerConfig } = createSlicerConfigStore();

  app.get("/api/slicer/detect", guard, async (req, res) => {
    // The program at that path is started, and browsers name no origin when a page asks for a mere picture.
    if (req.get("Sec-Fetch-Site") === "cross-site") throw foreignPage();
    const config = loadSlicerConfig();
    const slicer = await detectSlicer(queryText(req.query, "path") || bodyText(config, "customPath"));
    res.json({ found: slicer !== null, slicer, config });
  });

  app.post("/api/slicer/config", guard, async ({ body }, res) => {
    const config = { customPath: bodyText(body, "customPath") ?? "", useCli: Boolean(body.useCli) };
    saveSlicerConfig(config);
    res.json({ saved: true, config, slicer: await detectSlicer(config.customPath) });
  });
}
