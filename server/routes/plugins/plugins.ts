/*
 * Registers the routes that list plug-ins, serve their manifests, enable, disable and uninstall
 * them, and take in what the page reports of their running. A route that names a plug-in looks it
 * up in the registry first, so an unknown id ends in a 404 before anything changes. Routes that
 * change something run `localOnly` before that, and enabling and reporting also pass the release
 * check. The lifecycle functions do the actual work and are told which actor asked.
 */
import type { Express, Request, Response } from "express";
import type { UnknownRecord } from "../../../common/exact-record.ts";
import { Failure } from "../../../common/failure.ts";
import { filterPluginCatalog, PLUGIN_CATEGORIES, sortPluginCatalog } from "../../plugins/plugin-catalog.ts";
import type { DiscoveredPlugin } from "../../plugins/plugin-discovery.ts";
import { listPluginInfo } from "../../plugins/plugin-info.ts";
import {
  disablePlugin,
  enablePlugin,
  type RuntimeReport,
  reportRuntimeState,
  uninstallPlugin,
} from "../../plugins/plugin-lifecycle.ts";
import { PLUGIN_STATES } from "../../plugins/plugin-registry.ts";
import type { RouteContext } from "../../route-context.ts";
import { queryText } from "../query-values.ts";

type Context = Pick<
  RouteContext,
  | "db"
  | "DATA_DIR"
  | "localOnly"
  | "plugins"
  | "pluginContributions"
  | "readPluginSignature"
  | "pluginSecurity"
  | "secretStore"
  | "auditLog"
  | "emitEvent"
>;

const MAX_QUERY_LENGTH = 120;
const MAX_ERROR_LENGTH = 2000;
const MAX_CRASH_COUNT = 100_000;

/** Which plug-ins there are, and what the user and the page say of them. */
export function registerPluginRoutes(app: Express, ctx: Context): void {
  const { localOnly, plugins } = ctx;

  app.get("/api/plugins", (_req, res) => {
    res.json({ plugins: listPluginInfo(ctx) });
  });

  app.get("/api/plugins/catalog", ({ query }, res) => {
    // The search text is trimmed before it is cut, so blanks in front don't use up the 120
    // characters. `total` below counts what is left after filtering, not all plug-ins.
    const found = filterPluginCatalog(sortPluginCatalog(listPluginInfo(ctx)), {
      category: queryText(query, "category")?.trim(),
      query: queryText(query, "q")?.trim().slice(0, MAX_QUERY_LENGTH),
      featured: queryText(query, "featured")?.toLowerCase() === "true",
    });
    res.json({ plugins: found, categories: PLUGIN_CATEGORIES, total: found.length, localOnly: true });
  });

  app.get("/api/plugins/:pluginId/manifest", ({ params }, res) => {
    const { id, manifest } = requirePlugin(params.pluginId);
    // The registry's id comes after the spread, so it wins over an `id` within the manifest.
    res.json({ ...manifest, id });
  });

  app.post("/api/plugins/:pluginId/enable", localOnly, requireReleased, ({ params: { pluginId }, actor }, res) => {
    enablePlugin(ctx, requirePlugin(pluginId), actor);
    res.json({ ok: true, pluginId, enabled: true });
  });

  // Has no release check, unlike enabling, so a plug-in that this release doesn't run can still be
  // switched off.
  app.post("/api/plugins/:pluginId/disable", localOnly, ({ params, actor }, res) => {
    const { id: pluginId } = requirePlugin(params.pluginId);
    disablePlugin(ctx, pluginId, actor);
    res.json({ ok: true, pluginId, enabled: false });
  });

  app.post("/api/plugins/:pluginId/runtime-state", localOnly, requireReleased, ({ params, body, actor }, res) => {
    const { pluginId } = params;
    // The arguments are evaluated from left to right: an unknown plug-in gives 404 and an unknown
    // state 400, both before the report is applied.
    res.json({ ok: true, pluginId, ...reportRuntimeState(ctx, requirePlugin(pluginId), readReport(body), actor) });
  });

  app.delete("/api/plugins/:pluginId", localOnly, async ({ params, actor }, res) => {
    const { id } = requirePlugin(params.pluginId);
    await uninstallPlugin(ctx, id, actor);
    res.json({ ok: true });
  });

  function requirePlugin(pluginId: unknown): DiscoveredPlugin {
    const plugin = plugins.find(pluginId);
    if (!plugin) throw new Failure(404, "Plugin not found");
    return plugin;
  }

  /** Lets only plug-ins pass that this release runs. The page knows the refusal by its code alone. */
  function requireReleased({ params }: Request<{ pluginId: string }>, res: Response, next: () => void): void {
    // Comes first so that an unknown id gets 404 instead of the release refusal.
    requirePlugin(params.pluginId);
    if (plugins.isReleaseAllowed(params.pluginId)) next();
    else res.status(403).json({ code: "PLUGIN_NOT_AVAILABLE_IN_RELEASE" });
  }
}

function readReport(body: UnknownRecord): RuntimeReport {
  // A missing state counts as "pending"; any other text must match a known state exactly.
  const state = PLUGIN_STATES.find((known) => known === String(body.state || "pending"));
  if (!state) throw new Failure(400, "Invalid plugin runtime state");
  // Values are forced into range, not refused: a crash count of -3 or "abc" becomes 0, "7" becomes
  // 7 and 250000 becomes 100000. An empty error text stays a text, and only null or a missing one
  // becomes null.
  return {
    state,
    lastError: body.lastError == null ? null : String(body.lastError).slice(0, MAX_ERROR_LENGTH),
    crashCount: Math.min(Math.max(Number(body.crashCount) || 0, 0), MAX_CRASH_COUNT),
  };
}
