import type { Request, RequestHandler, Response } from "express";
import { Failure } from "../../../common/failure.ts";
import type { PriceOptions } from "../../listings/analysis/cost-estimate.ts";
import type { ModelSource } from "../../listings/model-source.ts";
import type { RouteContext } from "../../route-context.ts";
import { bodyText } from "../body-values.ts";

type Values = Record<string, unknown>;

const noPlugins = () => new Failure(403, "Plugins cannot prepare listings.");
const noSource = () => new Failure(400, "modelId 或 filePath 必填");
const missing = (name: string) => new Failure(400, `${name} required`);
const noNumber = (name: string) => new Failure(400, `${name} must be a number`);

export type ListingGuards = Pick<RouteContext, "localOnly" | "csrfGuard">;

/**
 * Lets only our own page and programs on this computer pass, and of these no plug-in: listings are made from any file and
 * written into any folder, slicers are started, and no permission of a plug-in covers that.
 */
export function listingGuard({ localOnly, csrfGuard }: ListingGuards): RequestHandler {
  return (req, res, next) => {
    if (req.pluginSession) throw noPlugins();
    csrfGuard(req, res, () => localOnly(req, res, next));
  };
}

/** Which model a body or a query is about. */
export function readModelSource(values: Values): ModelSource {
  const source = { modelId: bodyText(values, "modelId"), filePath: bodyText(values, "filePath") };
  if (!source.modelId && !source.filePath) throw noSource();
  return source;
}

export function requiredText(values: Values, name: string): string {
  const text = bodyText(values, name);
  if (!text) throw missing(name);
  return text;
}

/** A text must be a number as a whole: of "12,5" only a part would count, and make a wrong price. */
export function readPrices(body: Values): PriceOptions {
  return {
    costPerGram: readNumber(body, "costPerGram"),
    profitMargin: readNumber(body, "profitMargin"),
    shippingCost: readNumber(body, "shippingCost"),
  };
}

/** A switch that is on unless somebody turns it off. */
export function isOn(value: unknown): boolean {
  return value === undefined || Boolean(value);
}

/** Notes on the console what the server has failed at. */
export function noteFailures(what: string, handle: (req: Request, res: Response) => Promise<void>): RequestHandler {
  return async (req, res) => {
    try {
      await handle(req, res);
    } catch (error) {
      const isExpected = error instanceof Failure && error.statusCode < 500;
      if (!isExpected) console.error(`[product-render] ${what}:`, error);
      throw error;
    }
  };
}

function readNumber(body: Values, name: string): number | undefined {
  const text = bodyText(body, name)?.trim();
  if (!text) return undefined;
  const number = Number(text);
  if (!Number.isFinite(number)) throw noNumber(name);
  return number;
}
