/*
 * Offers a small HTTP front to several model sites. Two local routes tell which keys are set and
 * store new ones, while a loop gives each site in SITES its own search and grab route under its
 * `source` name. Both read the stored key at request time, then hand the site's own work to
 * `site.search` or to `grabModel`. Query and body values are turned into defaults before a site
 * sees them.
 */
import type { Express, Request } from "express";
import { Failure } from "../../../common/failure.ts";
import type { ImportServices, RouteContext } from "../../route-context.ts";
import { myMiniFactory } from "../../sites/platforms/my-mini-factory.ts";
import { createPlatformAuth, PLATFORM_SECRET_FIELDS } from "../../sites/platforms/platform-auth.ts";
import { grabModel } from "../../sites/platforms/platform-grab.ts";
import type { PlatformSite } from "../../sites/platforms/platform-site.ts";
import { printables } from "../../sites/platforms/printables.ts";
import { sketchfab } from "../../sites/platforms/sketchfab.ts";
import { thingiverse } from "../../sites/platforms/thingiverse.ts";
import { bodyText } from "../body-values.ts";
import { queryText } from "../query-values.ts";

type Context = ImportServices &
  Pick<RouteContext, "DATA_DIR" | "secretStore" | "httpGet" | "httpPost" | "downloadToFile" | "getAgent">;

/**
 * A site added here gets both routes. Its `source` is part of the path and also the field under
 * which its key is looked up.
 */
const SITES: readonly PlatformSite[] = [printables, thingiverse, myMiniFactory, sketchfab];
const PAGE_SIZE = 48;

/** Searches model sites, brings what they have into the library, and keeps the user's keys for them. */
export function registerPlatforms(app: Express, ctx: Context): void {
  const { localOnly } = ctx;
  const { readPlatformAuth, writePlatformAuth } = createPlatformAuth(ctx);

  app.get("/api/platform-auth", localOnly, (_req, res) => {
    const auth = readPlatformAuth();
    // Answers a flag per field, so a field `abc` shows up as `abcSet`, and the stored values stay
    // on the server.
    res.json(Object.fromEntries(PLATFORM_SECRET_FIELDS.map((name) => [`${name}Set`, auth[name] !== ""])));
  });

  app.post("/api/platform-auth", localOnly, (req, res) => {
    writePlatformAuth(req.body);
    res.json({ success: true });
  });

  for (const site of SITES) {
    // A function, not a value, so that a key saved a moment ago counts for the next request
    // without a restart.
    const accessSite = () => ({ ...ctx, key: readPlatformAuth()[site.source] });

    app.get(`/api/${site.source}/search`, async (req, res) => {
      const access = accessSite();
      // Sites without a `missingKey.search` message are searched even when no key is stored.
      if (!access.key && site.missingKey.search) throw new Failure(401, site.missingKey.search);
      try {
        // The `await` has to stay inside the `try`, or a rejected search would slip past the
        // `catch`.
        res.json(await site.search(access, wantedPage(req.query)));
      } catch (error) {
        // A Failure keeps its own status; anything else becomes a 500 with the original message.
        throw error instanceof Failure ? error : new Failure(500, (error as Error).message);
      }
    });

    app.post(`/api/${site.source}/grab`, async (req, res) => {
      const wanted = { id: bodyText(req.body, "id") ?? "", title: bodyText(req.body, "title") ?? "" };
      res.json(await grabModel(ctx, site, accessSite(), wanted, req.actor));
    });
  }
}

function wantedPage(query: Request["query"]) {
  return {
    q: queryText(query, "q") ?? "",
    sort: queryText(query, "sort"),
    limit: numberIn(query, "limit") || PAGE_SIZE,
    offset: numberIn(query, "offset"),
    page: numberIn(query, "page") || 1,
    cursor: queryText(query, "cursor") ?? "",
  };
}

function numberIn(query: Request["query"], name: string): number {
  // Text that isn't a number, or is missing, gives 0, and so does "-5", while "12px" gives 12. For
  // `limit` and `page` that 0 then falls back to 48 and 1.
  return Math.max(Number.parseInt(queryText(query, name) ?? "", 10) || 0, 0);
}
