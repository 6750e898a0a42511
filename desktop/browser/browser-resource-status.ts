import type { ResourceDenial } from "../../common/desktop-records.ts";
import type { HeaderMap, TabResponse } from "../toolkit/platform.ts";

export const DOCUMENT_HOSTS = ["thingiverse.com", "www.thingiverse.com"];
export const CONTENT_HOST = "cdn.thingiverse.com";
export const LONGEST_URL = 8192;
const MOST_HEADERS = 128;

export function isThingiverseDocument(url: string): boolean {
  return isOnHost(url, DOCUMENT_HOSTS);
}

function isThingiverseResource({ method, url }: Pick<TabResponse, "method" | "url">): boolean {
  return (method === "GET" || method === "HEAD") && url.length <= LONGEST_URL && isOnHost(url, [CONTENT_HOST]);
}

/** Why the site's content host refused something; null when it didn't. */
export function classifyResourceDenial(response: TabResponse): ResourceDenial | null {
  if (response.status !== 403 || !isThingiverseResource(response)) return null;
  return asksForVerification(response.headers) ? "SITE_VERIFICATION_REQUIRED" : "RESOURCE_DENIED";
}

/** Only one header with one value says so: several could contradict each other. */
function asksForVerification(headers: HeaderMap): boolean {
  const names = Object.keys(headers);
  if (names.length > MOST_HEADERS) return false;
  const values = names.filter((name) => name.toLowerCase() === "cf-mitigated").flatMap((name) => headers[name]);
  return values.length === 1 && values[0] === "challenge";
}

export function isOnHost(text: string, hosts: readonly string[]): boolean {
  if (!URL.canParse(text)) return false;
  const { protocol, port, username, password, hostname } = new URL(text);
  return protocol === "https:" && !port && !username && !password && hosts.includes(hostname);
}
