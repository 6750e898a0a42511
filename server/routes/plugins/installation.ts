import type { Express, Request } from "express";
import { toPublicRemoteDependencyPlan } from "../../plugins/install/plugin-dependency-plan.ts";
import { inspectPluginPackage, installPluginPackage } from "../../plugins/install/plugin-installer.ts";
import type { ReleaseRequest } from "../../plugins/install/plugin-release-catalog.ts";
import {
  fetchRemotePluginCatalog,
  installRemotePlugin,
  planRemoteInstall,
} from "../../plugins/install/plugin-remote.ts";
import type { RouteContext } from "../../route-context.ts";
import { bodyText } from "../body-values.ts";
import { withoutLogRow } from "../without-log-row.ts";

type Context = Pick<
  RouteContext,
  | "db"
  | "DATA_DIR"
  | "localOnly"
  | "plugins"
  | "pluginContributions"
  | "trustedPluginKeys"
  | "pluginCatalogUrl"
  | "httpGet"
  | "downloadToFile"
  | "auditLog"
  | "emitEvent"
>;

/** Plug-ins from this computer, and from the release host. */
export function registerPluginInstallationRoutes(app: Express, ctx: Context): void {
  const { localOnly, pluginCatalogUrl } = ctx;

  app.post(
    "/api/plugins/install",
    localOnly,
    withoutLogRow(
      async ({ body, actor }, res) => {
        const sourcePath = (bodyText(body, "sourcePath") || bodyText(body, "path") || "").trim();
        // The user can be asked for the permissions before anything is installed.
        if (body.inspectOnly === true) res.json(await inspectPluginPackage(ctx, sourcePath));
        else res.json(await installPluginPackage(ctx, sourcePath, actor));
      },
      { code: "PLUGIN_INSTALL_FAILED" },
    ),
  );

  app.get(
    "/api/plugins/remote-catalog",
    localOnly,
    withoutLogRow(
      async (_req, res) => {
        res.json({ ...(await fetchRemotePluginCatalog(ctx)), source: pluginCatalogUrl, remote: true });
      },
      { statusCode: 502, code: "PLUGIN_CATALOG_UNAVAILABLE" },
    ),
  );

  app.post(
    "/api/plugins/remote-dependency-plan",
    localOnly,
    withoutLogRow(
      async (req, res) => {
        res.json(toPublicRemoteDependencyPlan(await planRemoteInstall(ctx, readReleaseRequest(req))));
      },
      { statusCode: 502, code: "PLUGIN_DEPENDENCY_PLAN_FAILED" },
    ),
  );

  app.post(
    "/api/plugins/install-remote",
    localOnly,
    withoutLogRow(
      async (req, res) => {
        res.json(await installRemotePlugin(ctx, readReleaseRequest(req), req.actor));
      },
      { statusCode: 502, code: "PLUGIN_REMOTE_INSTALL_FAILED" },
    ),
  );
}

function readReleaseRequest({ body }: Request): ReleaseRequest {
  return {
    pluginId: bodyText(body, "pluginId")?.trim() ?? "",
    channel: (bodyText(body, "channel") || "stable").trim(),
    version: bodyText(body, "version")?.trim() ?? "",
  };
}
