import type { Agent, IncomingHttpHeaders, OutgoingHttpHeaders } from "node:http";
import { HttpsProxyAgent } from "https-proxy-agent";
import type { Settings } from "./config.ts";
import { type DownloadOptions, downloadFile } from "./download-helper.ts";
import { readBody, sendFollowingRedirects } from "./outbound-request.ts";
import { DIRECT_ROUTE_DOMAINS } from "./outside-addresses.ts";

const BROWSER = {
  "User-Agent": "Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 Chrome/120",
  "Accept-Language": "zh-CN,zh;q=0.9,en;q=0.8",
};
const DOWNLOADER = { ...BROWSER, "User-Agent": "Mozilla/5.0 (Windows NT 10.0; Win64; x64)" };

type FileOptions = Pick<DownloadOptions, "retries" | "maxBytes" | "validateUrl" | "outsideOnly" | "signal">;

export interface OutboundHttp {
  /** The proxy's client for an address, or nothing when it is reached directly. */
  getAgent(url?: string): Agent | undefined;
  /** Fetches a small document; every status counts as an answer. */
  httpGet(
    url: string,
    options?: { headers?: OutgoingHttpHeaders; maxBytes?: number },
  ): Promise<{ status: number; body: Buffer; headers: IncomingHttpHeaders }>;
  httpPost(
    url: string,
    body: string | Buffer,
    headers?: OutgoingHttpHeaders,
  ): Promise<{ status: number; body: string }>;
  /** Streams a file to disk, with three retries unless told otherwise. */
  downloadToFile(url: string, destPath: string, options?: FileOptions): Promise<void>;
}

/** The server's ways out. The proxy is looked up for each request, so a changed setting holds at once. */
export function createOutboundHttp(readConfig: () => Settings): OutboundHttp {
  return { getAgent, httpGet, httpPost, downloadToFile };

  function getAgent(url?: string) {
    const proxy = proxyAddress(readConfig());
    return proxy && !isReachedDirectly(url) ? connectThrough(proxy) : undefined;
  }

  async function httpGet(
    url: string,
    { headers, maxBytes }: { headers?: OutgoingHttpHeaders; maxBytes?: number } = {},
  ) {
    const response = await sendFollowingRedirects(url, {
      method: "GET",
      headers: { ...BROWSER, Accept: "text/html,application/json,*/*", ...headers },
      agentFor: getAgent,
      maxRedirects: 6,
      timeoutMs: 12_000,
      timeoutMessage: "Request timeout",
    });
    return { status: response.statusCode!, body: await readBody(response, maxBytes), headers: response.headers };
  }

  async function httpPost(url: string, text: string | Buffer, headers?: OutgoingHttpHeaders) {
    const body = Buffer.from(text);
    const response = await sendFollowingRedirects(url, {
      method: "POST",
      headers: {
        ...BROWSER,
        Accept: "application/json",
        "Content-Type": "application/json",
        "Content-Length": body.length,
        ...headers,
      },
      body,
      agentFor: getAgent,
      maxRedirects: 4,
      timeoutMs: 15_000,
      timeoutMessage: "Request timeout",
    });
    return { status: response.statusCode!, body: (await readBody(response)).toString("utf8") };
  }

  async function downloadToFile(url: string, destPath: string, { retries = 3, ...limits }: FileOptions = {}) {
    await downloadFile(url, destPath, { agent: getAgent(url), headers: DOWNLOADER, retries, ...limits });
  }
}

/** The proxy that the user chose, else the one of the environment; empty for none. */
export function proxyAddress(settings: Settings): string {
  return String(settings.proxy || process.env.HTTPS_PROXY || process.env.HTTP_PROXY || "");
}

function connectThrough(proxy: string): Agent {
  // The parser's own error holds the whole address, and with it a password that would end up in a log.
  if (!URL.canParse(proxy)) throw new TypeError("Invalid URL");
  return new HttpsProxyAgent(proxy);
}

function isReachedDirectly(url: string | undefined): boolean {
  if (!url || !URL.canParse(url)) return false;
  const host = `.${new URL(url).hostname.toLowerCase()}`;
  return DIRECT_ROUTE_DOMAINS.some((domain) => host.endsWith(`.${domain}`));
}
