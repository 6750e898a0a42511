import type { Express } from "express";
import { redactDiagnosticText } from "../../core/diagnostic-redaction.ts";
import { proxyAddress } from "../../core/outbound-http.ts";
import { IP_INFORMATION_URL } from "../../core/outside-addresses.ts";
import type { RouteContext } from "../../route-context.ts";

/** Lets the user see whether the server reaches the outside, and from which address. */
export function registerConnectionTestRoutes(
  app: Express,
  { httpGet, readConfig }: Pick<RouteContext, "httpGet" | "readConfig">,
): void {
  app.get("/api/test/connection", async (_req, res) => {
    const hasProxy = proxyAddress(readConfig()) !== "";
    try {
      const { body } = await httpGet(IP_INFORMATION_URL);
      const { ip, country, city, org } = JSON.parse(body.toString("utf8"));
      res.json({ success: true, ip, country, city, org, proxy: hasProxy ? "[configured]" : "未配置（直连）" });
    } catch (error) {
      res
        .status(500)
        .json({ error: redactDiagnosticText((error as Error).message), proxy: hasProxy ? "[configured]" : "" });
    }
  });
}
