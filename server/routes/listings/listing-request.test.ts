import { expect, test } from "vitest";
import { openAssetLibrary, serveToCaller } from "../../../testing/asset-library.ts";
import type { PluginSession } from "../../access/request-fields.ts";
import { createPluginDiscovery } from "../../plugins/plugin-discovery.ts";
import type { RouteContext } from "../../route-context.ts";
import { registerListingTextRoutes } from "./listing-texts.ts";
import { registerProductRender } from "./product-render.ts";
import { registerSellerFileRoutes } from "./seller-files.ts";
import { registerSlicerRoutes } from "./slicer.ts";

const ROUTES = `
  GET /api/slicer/detect
  POST /api/slicer/config
  POST /api/render-product-images
  GET /api/render-product-images/image
  POST /api/render-product-images/batch
  POST /api/analyze-product
  POST /api/prepare-product
  GET /api/list-folder
  POST /api/copy-files
  POST /api/write-text-files
  GET /api/file-image
  POST /api/translate-name
  POST /api/generate-copy
  POST /api/prepare-product-full`;

const foreignPage = "Forbidden: invalid origin";
const callers: [who: string, headers: Record<string, string>, pluginSession: object | undefined, error: string][] = [
  ["a plug-in", {}, { pluginId: "tidier" }, "Plugins cannot prepare listings."],
  ["a picture of a page on another port of this computer", { "Sec-Fetch-Site": "same-site" }, undefined, foreignPage],
  ["a link on another site", { "Sec-Fetch-Site": "cross-site" }, undefined, foreignPage],
  ["an agent within a foreign page", { Origin: "http://localhost:5500" }, undefined, foreignPage],
];
test.each(callers)("%s prepares no listing: that reads and writes any file", async (_who, headers, session, error) => {
  const library = openAssetLibrary();
  const ctx = { ...library, plugins: createPluginDiscovery(library.DATA_DIR) } as unknown as RouteContext;
  const ask = await serveToCaller((app) => {
    app.use((req, _res, next) => {
      req.pluginSession = session as PluginSession | undefined;
      next();
    });
    registerSlicerRoutes(app, ctx);
    registerProductRender(app, ctx);
    registerSellerFileRoutes(app, ctx);
    registerListingTextRoutes(app, ctx);
  }, headers);
  for (const route of ROUTES.trim().split(/\s*\n\s*/)) {
    const { status, body } = await ask(route);
    expect([route, status, body.error]).toEqual([route, 403, error]);
  }
});
