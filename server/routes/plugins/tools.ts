import type { Express, Request, Response } from "express";
import { Failure } from "../../../common/failure.ts";
import { removePluginTool, removePluginTools, storePluginTool } from "../../plugins/tool-registry.ts";
import type { RouteContext } from "../../route-context.ts";
import { withoutLogRow } from "../without-log-row.ts";
import { requireOwner } from "./plugin-only.ts";

/** What the assistant knows of the tools of plug-ins. The tools themselves run in the page, which tells of them here. */
export function registerPluginToolRoutes(
  app: Express,
  { db, localOnly }: Pick<RouteContext, "db" | "localOnly">,
): void {
  app.use("/api/plugin-tools/:pluginId", localOnly, ownToolsOnly);

  app.delete("/api/plugin-tools/:pluginId", ({ params: { pluginId } }, res) => {
    removePluginTools(db, pluginId);
    res.json({ ok: true, pluginId });
  });

  const one = "/api/plugin-tools/:pluginId/:toolName";
  app.put(
    one,
    withoutLogRow(
      ({ params, body }, res) => {
        res.json({ ok: true, tool: storePluginTool(db, String(params.pluginId), String(params.toolName), body) });
      },
      { statusCode: 400 },
    ),
  );
  app.delete(one, ({ params }, res) => {
    try {
      removePluginTool(db, params.pluginId, params.toolName);
    } catch (error) {
      throw new Failure(500, (error as Error).message); // also for a name that can't be one of this plug-in
    }
    res.json({ ok: true });
  });
}

/** Plug-ins tell only of themselves. The user's page, which loads them all, may speak for any. */
function ownToolsOnly(req: Request<{ pluginId: string }>, _res: Response, next: () => void): void {
  if (req.pluginSession) requireOwner(req, req.params.pluginId, "Plugins may only register tools of their own.");
  next();
}
