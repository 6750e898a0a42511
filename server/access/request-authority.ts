import type { IncomingMessage } from "node:http";
import { hostname, networkInterfaces } from "node:os";
import type { Settings } from "../core/config.ts";

const LOOPBACK_ADDRESSES = ["127.0.0.1", "::1", "::ffff:127.0.0.1"];
const LOOPBACK_HOSTS = ["localhost", "127.0.0.1", "[::1]"];
const DEVELOPMENT_PORT = 5173;

/** Whether the caller runs on this computer. */
export function isLoopbackRequest({ socket }: IncomingMessage): boolean {
  return LOOPBACK_ADDRESSES.includes(socket.remoteAddress ?? "");
}

/**
 * The names under which this server may be asked, each with its port. They come from the computer alone: a name that
 * only resolves to it, as in a rebinding attack, isn't among them.
 */
function requestAuthorities(settings: Settings, port: number): Set<string> {
  const hosts = settings.lanEnabled === true ? [...LOOPBACK_HOSTS, ...namesInLocalNetwork()] : LOOPBACK_HOSTS;
  return new Set(hosts.map((host) => withPort(host, port)));
}

/** Exactly one host is named, and it is one of ours. */
export function requestHostAllowed(request: IncomingMessage, settings: Settings, port: number): boolean {
  const host = singleHost(request);
  return host !== undefined && requestAuthorities(settings, port).has(host.toLowerCase());
}

/** The request's one `Host`; none when there are several, of which the parsed headers would show only the first. */
export function singleHost({ rawHeaders, headers }: IncomingMessage): string | undefined {
  const count = rawHeaders.filter((name, index) => index % 2 === 0 && name.toLowerCase() === "host").length;
  return count === 1 ? headers.host : undefined;
}

/** Whether a page of this origin is one of the server's own, or of its development server where that is accepted. */
export function requestOriginAllowed(
  origin: string,
  settings: Settings,
  { port, allowsDevelopmentPage }: { port: number; allowsDevelopmentPage: boolean },
): boolean {
  if (!origin.startsWith("http://") || !URL.canParse(origin) || new URL(origin).origin !== origin) return false;
  const authority = origin.slice("http://".length);
  if (requestAuthorities(settings, port).has(authority)) return true;
  return allowsDevelopmentPage && LOOPBACK_HOSTS.some((host) => withPort(host, DEVELOPMENT_PORT) === authority);
}

function namesInLocalNetwork(): string[] {
  const addresses = Object.values(networkInterfaces()).flatMap((addresses) => addresses ?? []);
  const withoutZones = addresses.filter(({ address }) => !address.includes("%"));
  const hosts = withoutZones.map(({ address, family }) => (family === "IPv6" ? `[${address.toLowerCase()}]` : address));
  return [hostname().toLowerCase(), ...hosts];
}

/** Browsers leave the usual port out. */
function withPort(host: string, port: number): string {
  return port === 80 ? host : `${host}:${port}`;
}
