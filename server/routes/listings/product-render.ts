/*
 * Turns a request that names a model, by id or by file path, into pictures, a price or both. The
 * handlers read the source from the body, or from the query for a single picture, and leave
 * locating, drawing and pricing to the product-listing functions. They keep no state between
 * requests, and each runs behind the guard, inside noteFailures with its own label.
 */
import type { Express } from "express";
import {
  drawPictures,
  drawProduct,
  drawProducts,
  drawProductView,
  priceProduct,
} from "../../listings/product-listing.ts";
import type { RouteContext } from "../../route-context.ts";
import { bodyList, bodyText } from "../body-values.ts";
import { queryText } from "../query-values.ts";
import {
  isOn,
  type ListingGuards,
  listingGuard,
  noteFailures,
  readModelSource,
  readPrices,
} from "./listing-request.ts";

type Context = Pick<RouteContext, "db" | "DIRS"> & ListingGuards;

/** Pictures, weight and price of models that are to be sold. */
export function registerProductRender(app: Express, ctx: Context): void {
  const guard = listingGuard(ctx);

  app.post(
    "/api/render-product-images",
    guard,
    noteFailures("单模型渲染失败", async ({ body }, res) => {
      const images = await drawProduct(ctx, readModelSource(body), bodyText(body, "outDir"));
      res.json({ count: images.length, images });
    }),
  );

  app.get(
    "/api/render-product-images/image",
    guard,
    noteFailures("取图失败", async ({ query }, res) => {
      // An empty label counts like a missing one and gives the main view.
      const label = queryText(query, "label") || "main";
      const { buffer, extension } = await drawProductView(ctx, readModelSource(query), label);
      // With no-cache a browser may store the picture but has to ask again before showing it, so a
      // changed model is not shown with its old picture.
      res.type(extension).set("Cache-Control", "no-cache").end(buffer);
    }),
  );

  app.post(
    "/api/render-product-images/batch",
    guard,
    noteFailures("批量渲染失败", async ({ body }, res) => {
      // The list is not checked here; a missing, empty or overlong one is refused further on.
      res.json(await drawProducts(ctx, bodyList(body, "modelIds"), bodyText(body, "outDir")));
    }),
  );

  app.post(
    "/api/analyze-product",
    guard,
    noteFailures("模型分析失败", async ({ body }, res) => {
      res.json(await priceProduct(ctx, readModelSource(body), readPrices(body)));
    }),
  );

  app.post(
    "/api/prepare-product",
    guard,
    noteFailures("一站式准备失败", async ({ body }, res) => {
      const source = readModelSource(body);
      // The price comes first, so a model that can't be found or read ends the request before
      // anything is drawn.
      const product = await priceProduct(ctx, source, readPrices(body));
      // Null stands both for pictures that were not wanted and for pictures that could not be
      // drawn, so a caller can't tell the two apart by this field.
      const images = isOn(body.renderImages) ? await drawPictures(ctx, source, bodyText(body, "outDir")) : null;
      res.json({ ...product, images });
    }),
  );
}
