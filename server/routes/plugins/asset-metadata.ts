import type { Express, Request } from "express";
import { Failure } from "../../../common/failure.ts";
import { getPluginManifest } from "../../imports/plugin-entitlement.ts";
import {
  deleteAssetMetadata,
  listAssetMetadata,
  readAssetMetadata,
  writeAssetMetadata,
} from "../../plugins/asset-metadata.ts";
import type { RouteContext } from "../../route-context.ts";
import { queryText } from "../query-values.ts";
import { withoutLogRow } from "../without-log-row.ts";
import { requireOwner } from "./plugin-only.ts";

type Context = Pick<RouteContext, "db" | "plugins" | "localOnly" | "getModelById" | "recordPluginAssetWrite">;

const AUDITED = "plugin_asset_metadata";
/** Whatever else is wrong with a request counts as a refusal. */
const REFUSED = { statusCode: 403 };

/** What a plug-in knows of an asset, apart from the asset's own record. */
export function registerPluginAssetMetadataRoutes(app: Express, ctx: Context): void {
  const { db, localOnly, getModelById, recordPluginAssetWrite } = ctx;
  const all = "/api/plugin-assets/:pluginId/:assetId/metadata";
  const one = `${all}/:namespace/:key`;

  app.get(
    all,
    localOnly,
    withoutLogRow((req, res) => {
      const group = readGroup(req);
      requirePermission(req, group.pluginId, "models:read");
      requireAsset(group.assetId);
      res.json({ ...group, items: listAssetMetadata(db, group) });
    }, REFUSED),
  );

  app.get(
    one,
    localOnly,
    withoutLogRow((req, res) => {
      const place = readPlace(req);
      requirePermission(req, place.pluginId, "models:read");
      res.json({ ...place, ...requireEntry(place) });
    }, REFUSED),
  );

  app.put(
    one,
    localOnly,
    withoutLogRow((req, res) => {
      const place = readPlace(req);
      const { pluginId, assetId, namespace, key } = place;
      requirePermission(req, pluginId, "models:write");
      requireAsset(assetId);
      const { value } = req.body;
      const before = readAssetMetadata(db, place);
      const updatedAt = writeAssetMetadata(db, place, value);
      recordPluginAssetWrite({
        actor: req.actor,
        operation: "SET_PLUGIN_METADATA",
        resource: AUDITED,
        resourceId: assetId,
        before: before && { namespace, key, value: before.value },
        after: { namespace, key, value },
        metadata: { pluginId },
      });
      res.json({ ok: true, ...place, value, updatedAt });
    }, REFUSED),
  );

  app.delete(
    one,
    localOnly,
    withoutLogRow((req, res) => {
      const place = readPlace(req);
      const { pluginId, assetId, namespace, key } = place;
      requirePermission(req, pluginId, "models:write");
      const { value } = requireEntry(place);
      deleteAssetMetadata(db, place);
      recordPluginAssetWrite({
        actor: req.actor,
        operation: "DELETE_PLUGIN_METADATA",
        resource: AUDITED,
        resourceId: assetId,
        before: { namespace, key, value },
        metadata: { pluginId },
      });
      res.json({ ok: true, ...place });
    }, REFUSED),
  );

  function requirePermission(req: Request, pluginId: string, permission: string): void {
    requireOwner(req, pluginId, "Plugins may only access metadata in their own namespace.");
    getPluginManifest(ctx, pluginId, [permission]);
  }

  function requireAsset(assetId: string): void {
    if (!getModelById(assetId)) throw new Failure(404, "Model not found.");
  }

  function requireEntry(place: ReturnType<typeof readPlace>) {
    const entry = readAssetMetadata(db, place);
    if (!entry) throw new Failure(404, "Metadata not found.");
    return entry;
  }
}

function readGroup({ params, query }: Request) {
  return {
    pluginId: metadataToken(params.pluginId, "plugin id"),
    assetId: metadataToken(params.assetId, "asset id"),
    namespace: metadataToken(params.namespace ?? queryText(query, "namespace") ?? "default", "namespace"),
  };
}

function readPlace(req: Request) {
  return { ...readGroup(req), key: metadataToken(req.params.key, "key") };
}

function metadataToken(value: unknown, label: string): string {
  const token = String(value).trim();
  if (!/^[a-zA-Z0-9][a-zA-Z0-9._-]{0,63}$/.test(token)) throw new Failure(400, `Invalid metadata ${label}.`);
  return token;
}
