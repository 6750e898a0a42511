import type { IncomingHttpHeaders, OutgoingHttpHeaders } from "node:http";
import { Failure } from "../../common/failure.ts";
import { matchesDomainPattern } from "../../common/plugin-platform.ts";
import type { OutboundHttp } from "../core/outbound-http.ts";
import { readBody, sendOnce } from "../core/outbound-request.ts";
import { type PluginServices, readEntitlement, requireEnabledPlugin } from "./plugin-directory.ts";

/** What a plug-in wants from outside. */
interface OutsideRequest {
  url: string;
  method: string;
  headers: OutgoingHttpHeaders;
  body?: Buffer;
}

const PLUGIN_FETCH_MAX_BYTES = 25 * 1024 * 1024;
const PLUGIN_FETCH_TIMEOUT_MS = 30_000;
const USER_AGENT = "Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 Chrome/120";

/** Asks an outside host for a plug-in whose manifest names that host. No redirect is followed: it could lead elsewhere. */
export async function fetchForPlugin(
  services: PluginServices & Pick<OutboundHttp, "getAgent">,
  pluginId: string,
  { url, method, headers, body }: OutsideRequest,
): Promise<{ status: number; headers: IncomingHttpHeaders; body: Buffer }> {
  const { permissions, allowedDomains } = readEntitlement(requireEnabledPlugin(services, pluginId).manifest);
  if (!permissions.includes("network:fetch")) {
    throw new Failure(403, `Plugin "${pluginId}" does not have network:fetch permission`);
  }
  if (!URL.canParse(url)) throw new Failure(400, "Invalid url");
  const address = new URL(url);
  if (!allowedDomains.some((pattern) => matchesDomainPattern(address.hostname, pattern))) {
    throw new Failure(403, `"${address.hostname}" is not in "${pluginId}"'s networkAccess.allowedDomains`);
  }
  if (!/^https?:$/.test(address.protocol)) throw new Failure(502, "Only http/https URLs are allowed");

  const response = await sendOnce(address, {
    method,
    headers: { ...(!namesUserAgent(headers) && { "User-Agent": USER_AGENT }), ...headers },
    body,
    agentFor: services.getAgent,
    timeoutMs: PLUGIN_FETCH_TIMEOUT_MS,
    timeoutMessage: "Request timeout",
  });
  return {
    status: response.statusCode!,
    headers: response.headers,
    body: await readBody(response, PLUGIN_FETCH_MAX_BYTES),
  };
}

/** Throws unless the plug-in may look at and change the way by which the program reaches the outside. */
export function requireProxyPermission(services: PluginServices, pluginId: string): void {
  const { permissions } = readEntitlement(requireEnabledPlugin(services, pluginId).manifest);
  if (!permissions.includes("network:proxy")) {
    throw new Failure(403, `Plugin "${pluginId}" does not have network:proxy permission.`);
  }
}

function namesUserAgent(headers: OutgoingHttpHeaders): boolean {
  return Object.keys(headers).some((name) => name.toLowerCase() === "user-agent");
}
