/*
 * Answers three POST requests by passing the caller's facts to the optional add-on: one translates
 * a name, one writes title and description, one prepares a whole listing. Every handler runs
 * behind the guard, loads the add-on's tools, reads the body and then hands both on. noteFailures
 * wraps each handler with the label for its failures.
 */
import type { Express } from "express";
import { writeCopy } from "../../listings/texts/listing-copy.ts";
import { prepareListing } from "../../listings/texts/listing-preparation.ts";
import { createListingToolsLoader } from "../../listings/texts/listing-tools.ts";
import type { RouteContext } from "../../route-context.ts";
import { bodyText } from "../body-values.ts";
import {
  isOn,
  type ListingGuards,
  listingGuard,
  noteFailures,
  readModelSource,
  readPrices,
  requiredText,
} from "./listing-request.ts";

type Context = Pick<RouteContext, "db" | "DIRS" | "DATA_DIR" | "plugins" | "pluginRuntimeTrust"> & ListingGuards;

/** What an add-on writes for a listing. Without it each of these routes answers so, whatever it is asked. */
export function registerListingTextRoutes(app: Express, ctx: Context): void {
  const guard = listingGuard(ctx);
  // The loader is made once but called in every request, so an add-on installed while the server
  // runs is found without a restart.
  const loadLegacyListingTools = createListingToolsLoader(ctx);

  app.post(
    "/api/translate-name",
    guard,
    noteFailures("翻译失败", async ({ body }, res) => {
      // The tools come before the body is read. The other way round, an empty body would be
      // answered with 400 even where there is no add-on.
      const tools = await loadLegacyListingTools();
      const name = requiredText(body, "name");
      // The default applies only when the field is absent; false and null are passed on as sent.
      const { useLLM = true } = body;
      const { chinese, brand, risk, tier } = await tools.translateAsync(name, { useLLM });
      res.json({ original: name, chinese, brand, risk, tier, riskAssessment: tools.assessRisk(name) });
    }),
  );

  app.post(
    "/api/generate-copy",
    guard,
    noteFailures("文案生成失败", async ({ body }, res) => {
      const tools = await loadLegacyListingTools();
      const sku = requiredText(body, "sku");
      const { material = "PLA", weight, dimensions, printTime, support, triangles, cost, useLLM = true } = body;
      // Only these fields are picked from the body, and they go on unchecked, while the two names
      // are read through bodyText.
      const facts = { sku, material, weight, dimensions, printTime, support, triangles, cost };
      const names = { name: bodyText(body, "name"), originalName: bodyText(body, "originalName") };
      res.json(await writeCopy(tools, { ...facts, ...names, useTranslation: isOn(body.useTranslation), useLLM }));
    }),
  );

  app.post(
    "/api/prepare-product-full",
    guard,
    noteFailures("全流程准备失败", async ({ body }, res) => {
      const tools = await loadLegacyListingTools();
      const { useLLM = true } = body;
      // When pictures are off, the listing comes back with images null and no folder is written,
      // so outDir has no effect then.
      const listing = await prepareListing(ctx, tools, {
        ...readModelSource(body),
        prices: readPrices(body),
        outDir: bodyText(body, "outDir"),
        sku: bodyText(body, "sku"),
        originalName: bodyText(body, "originalName"),
        useLLM,
        withImages: isOn(body.renderImages),
      });
      res.json(listing);
    }),
  );
}
