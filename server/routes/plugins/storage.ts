import type { Express, Request, RequestHandler, Response } from "express";
import { Failure } from "../../../common/failure.ts";
import { requireEnabledPlugin } from "../../plugins/plugin-directory.ts";
import {
  deleteStoredValue,
  listStorageUse,
  PLUGIN_STORAGE_MAX_BYTES,
  readStoredValue,
  readStoredValues,
  storeValue,
} from "../../plugins/plugin-storage.ts";
import { deleteSecureValue, readSecureValue, storeSecureValue } from "../../plugins/secure-storage.ts";
import type { RouteContext } from "../../route-context.ts";
import { withoutLogRow } from "../without-log-row.ts";
import { requireOwner } from "./plugin-only.ts";

type Context = Pick<RouteContext, "db" | "plugins" | "localOnly" | "secretStore">;

/** What a plug-in keeps for itself: values of any kind, and secrets. */
export function registerPluginStorageRoutes(app: Express, ctx: Context): void {
  const { db, localOnly } = ctx;
  app.use("/api/plugin-storage/:pluginId", localOnly, ownerOnly);

  app.get("/api/plugin-storage/:pluginId", ({ params }, res) => {
    res.json(readStoredValues(db, params.pluginId));
  });

  // Before the others, for which "secure" would be the beginning of a key.
  const secrets = "/api/plugin-storage/:pluginId/secure/*key";
  app.get(
    secrets,
    whenStoreWorks((req, res) => {
      res.set("Cache-Control", "no-store"); // else the browser writes the secret into its cache on the disk
      answerValue(res, readSecureValue(ctx, ...placeOf(req)));
    }),
  );
  app.put(
    secrets,
    whenStoreWorks((req, res) => {
      storeSecureValue(ctx, ...placeOf(req), req.body.value);
      res.json({ ok: true });
    }),
  );
  app.delete(
    secrets,
    whenStoreWorks((req, res) => {
      deleteSecureValue(ctx, ...placeOf(req));
      res.json({ ok: true });
    }),
  );

  const values = "/api/plugin-storage/:pluginId/*key";
  app.get(values, (req, res) => answerValue(res, readStoredValue(db, ...placeOf(req))));
  app.put(values, (req, res) => {
    const { body } = req;
    const value = Object.hasOwn(body, "value") ? body.value : body;
    storeValue(db, ...placeOf(req), value, body.expiresAt ? String(body.expiresAt) : null);
    res.json({ ok: true });
  });
  app.delete(values, (req, res) => {
    deleteStoredValue(db, ...placeOf(req));
    res.json({ ok: true });
  });

  app.get("/api/plugin-storage-quota", (_req, res) => {
    res.json({ quotas: listStorageUse(db), maxBytes: PLUGIN_STORAGE_MAX_BYTES });
  });

  function ownerOnly(req: Request<{ pluginId: string }>, _res: Response, next: () => void): void {
    const { pluginId } = req.params;
    requireOwner(req, pluginId, "Plugin storage is only available to its owning plugin.");
    requireEnabledPlugin(ctx, pluginId);
    next();
  }
}

/** Without the system's encryption, secrets can't be kept: that is a state, no fault. */
function whenStoreWorks(handle: (req: Request, res: Response) => void): RequestHandler {
  return withoutLogRow(handle, { statusCode: 503 });
}

function answerValue(res: Response, value: unknown): void {
  if (value === undefined) throw new Failure(404, "Not found");
  res.json({ value });
}

/** A key is the whole rest of the path. */
function placeOf({ params: { pluginId, key } }: Request): [pluginId: string, key: string] {
  return [String(pluginId), [key].flat().join("/")];
}
