/*
 * Sends a plug-in's requests to outside hosts by way of the server. The host name is compared with
 * the domains in the manifest first; then the request is posted as JSON, with its body in base64,
 * and the answer is wrapped in an object with readers much like those of fetch.
 */
import { matchesDomainPattern } from "../../../common/plugin-platform.ts";
import { decodeBase64, encodeBase64 } from "../../shell/base64.ts";
import type { PluginHost } from "./plugin-host.ts";

interface OutsideRequest {
  method?: string;
  headers?: Readonly<Record<string, string>>;
  body?: string;
}

interface OutsideAnswer {
  status: number;
  headers: Readonly<Record<string, string>>;
  bodyBase64: string;
}

/** The way to outside hosts. The page may talk to nobody but the server, which looks again who may be asked. */
export function createNetwork(host: PluginHost) {
  return {
    fetch: fetchOutside,
    async getProxy() {
      host.requirePermission("network:proxy");
      return host.request("GET", "/api/plugin-network-proxy");
    },
    async setProxy(proxy: string) {
      host.requirePermission("network:proxy");
      return host.request("PUT", "/api/plugin-network-proxy", { proxy });
    },
  };

  async function fetchOutside(url: string, { method = "GET", headers = {}, body }: OutsideRequest = {}) {
    host.requirePermission("network:fetch");
    requireAllowedHost(url);
    const answer = await host.request<OutsideAnswer>("POST", "/api/plugin-network-fetch", {
      url,
      method,
      headers,
      bodyBase64: body ? encodeBase64(String(body)) : undefined,
    });
    const arrayBuffer = async () => decodeBase64(answer.bodyBase64);
    // With fatal set, bytes that aren't valid UTF-8 make text and json reject instead of yielding
    // replacement characters. For binary data there is arrayBuffer.
    const text = async () => new TextDecoder("utf-8", { fatal: true }).decode(await arrayBuffer());
    // The status is read from the answer's JSON. The call itself rejects only when the plug-in's
    // request to the server fails.
    return {
      status: answer.status,
      headers: answer.headers,
      text,
      arrayBuffer,
      json: async () => JSON.parse(await text()),
    };
  }

  function requireAllowedHost(url: string): void {
    if (!URL.canParse(url)) throw new Error(`network.fetch: invalid URL "${url}"`);
    const { hostname } = new URL(url);
    // Without a list in the manifest no host is allowed at all.
    const allowed = host.manifest.networkAccess?.allowedDomains ?? [];
    if (allowed.some((pattern) => matchesDomainPattern(hostname, pattern))) return;
    throw new Error(`network.fetch: "${hostname}" is not in this plugin's networkAccess.allowedDomains`);
  }
}
