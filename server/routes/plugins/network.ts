import type { Express } from "express";
import { isPlainRecord } from "../../../common/exact-record.ts";
import { Failure } from "../../../common/failure.ts";
import { addressWithoutSecrets } from "../../core/diagnostic-redaction.ts";
import { fetchForPlugin, requireProxyPermission } from "../../plugins/plugin-network.ts";
import type { RouteContext } from "../../route-context.ts";
import { bodyText } from "../body-values.ts";
import { withoutLogRow } from "../without-log-row.ts";
import { callingPlugin } from "./plugin-only.ts";

type Context = Pick<
  RouteContext,
  "db" | "plugins" | "localOnly" | "getAgent" | "readConfig" | "writeConfig" | "auditLog"
>;

/** The way to outside hosts for plug-ins, whose page may talk to nobody but this server. */
export function registerPluginNetworkRoutes(app: Express, ctx: Context): void {
  const { localOnly, readConfig, writeConfig, auditLog } = ctx;

  app.post(
    "/api/plugin-network-fetch",
    localOnly,
    withoutLogRow(
      async (req, res) => {
        const pluginId = callingPlugin(req, "Only renderer plugins may use network.fetch.");
        if (!req.get("X-Actor-Id")) throw new Failure(400, "X-Actor-Id header required");
        const url = bodyText(req.body, "url");
        if (!url) throw new Failure(400, "url required");
        const method = bodyText(req.body, "method") || "GET";
        const { headers, bodyBase64 } = req.body;
        const { status, ...answer } = await fetchForPlugin(ctx, pluginId, {
          url,
          method,
          headers: isPlainRecord(headers) ? (headers as Record<string, string>) : {},
          body: bodyBase64 ? Buffer.from(String(bodyBase64), "base64") : undefined,
        });
        const after = { url: addressWithoutSecrets(url), method, status };
        auditLog(req.actor, "PLUGIN_NETWORK_FETCH", "plugins", pluginId, undefined, after);
        res.json({ status, headers: answer.headers, bodyBase64: answer.body.toString("base64") });
      },
      { statusCode: 502 },
    ),
  );

  app
    .route("/api/plugin-network-proxy")
    .all(localOnly, (req, _res, next) => {
      requireProxyPermission(ctx, callingPlugin(req, "Only renderer plugins may manage proxy settings."));
      next();
    })
    .get((_req, res) => {
      res.json({ proxy: readConfig().proxy || "" });
    })
    .put(
      withoutLogRow(
        ({ body, actor }, res) => {
          const proxy = bodyText(body, "proxy")?.trim() ?? "";
          if (proxy && !isProxyUrl(proxy)) {
            throw new Failure(400, "Proxy must be a valid http:// or https:// URL.");
          }
          writeConfig({ ...readConfig(), proxy });
          auditLog(actor, "PLUGIN_PROXY_UPDATED", "plugins", actor?.id, undefined, { configured: proxy !== "" });
          res.json({ ok: true, proxy });
        },
        { statusCode: 503 },
      ),
    );
}

function isProxyUrl(value: string): boolean {
  return URL.canParse(value) && /^https?:$/.test(new URL(value).protocol);
}
