/*
 * Reports the slicer found on this machine and stores the user's choice of one. Both routes share
 * one settings store and end in detectSlicer, which runs only after the guard has let the request
 * pass.
 */
import type { Express } from "express";
import { createSlicerConfigStore } from "../../listings/slicing/slicer-config.ts";
import { detectSlicer } from "../../listings/slicing/slicer-detection.ts";
import { bodyText } from "../body-values.ts";
import { queryText } from "../query-values.ts";
import { type ListingGuards, listingGuard } from "./listing-request.ts";

/** Which slicer there is, and which one the user prefers. */
export function registerSlicerRoutes(app: Express, ctx: ListingGuards): void {
  const guard = listingGuard(ctx);
  const { loadSlicerConfig, saveSlicerConfig } = createSlicerConfigStore();

  app.get("/api/slicer/detect", guard, async ({ query }, res) => {
    const config = loadSlicerConfig();
    // A path in the query wins, and an empty one falls back to the stored path. The settings come
    // from a file that can be edited by hand, so customPath is read like untyped input.
    const slicer = await detectSlicer(queryText(query, "path") || bodyText(config, "customPath"));
    res.json({ found: slicer !== null, slicer, config });
  });

  app.post("/api/slicer/config", guard, async ({ body }, res) => {
    // Only these two keys are saved, so additional keys in an existing file are not carried over.
    const config = { customPath: bodyText(body, "customPath") ?? "", useCli: Boolean(body.useCli) };
    saveSlicerConfig(config);
    // The choice is already saved when detection starts, so it is kept whatever detection finds.
    res.json({ saved: true, config, slicer: await detectSlicer(config.customPath) });
  });
}
