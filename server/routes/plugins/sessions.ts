import type { Express } from "express";
import { Failure } from "../../../common/failure.ts";
import { PLUGIN_SESSION_CONTRACT } from "../../plugins/plugin-sessions.ts";
import type { RouteContext } from "../../route-context.ts";
import { bodyText } from "../body-values.ts";

/** The page asks for a plug-in here before it loads its code, and again whenever the session has run out. */
export function registerPluginSessionRoutes(
  app: Express,
  { localOnly, pluginSecurity, isMainWindow }: Pick<RouteContext, "localOnly" | "pluginSecurity" | "isMainWindow">,
): void {
  app.post("/api/plugins/:pluginId/session", localOnly, async (req, res) => {
    const session = await pluginSecurity
      .issueSession(String(req.params.pluginId), {
        allowConfirmation: isMainWindow(req),
        userId: bodyText(req.body, "userId"),
        workspaceId: bodyText(req.body, "workspaceId"),
      })
      .catch((error: unknown) => {
        // Why is nobody's business who asks for a plug-in that may not run.
        throw new Failure(error instanceof Failure ? error.statusCode : 403, "PLUGIN_RUNTIME_SESSION_DENIED");
      });
    res.status(201).json(session);
  });

  app.post("/api/plugins/:pluginId/session/revoke", localOnly, ({ params }, res) => {
    const pluginId = String(params.pluginId);
    const revoked = pluginSecurity.revokePluginSessions(pluginId, "host-revoked");
    res.json({ contractVersion: PLUGIN_SESSION_CONTRACT, pluginId, revoked });
  });
}
