import { type Check, RefusedValue, text } from "../../../common/exact-record.ts";

/** The address of an HTTP proxy: a host, and at most a port, a name and a password. */
export const proxyAddress: Check<URL> = (value) => {
  const address = text()(value);
  if (!URL.canParse(address)) throw new RefusedValue();
  const proxy = new URL(address);
  if (proxy.protocol !== "http:" || proxy.pathname !== "/" || proxy.search || proxy.hash) throw new RefusedValue();
  loginAt(proxy); // a "%" that stands for no letter fails here, not in the midst of a request
  return proxy;
};

/** The header by which a proxy admits who has its password. */
export function loginAt({ username, password }: URL): Readonly<Record<string, string>> {
  if (!username && !password) return {};
  const login = `${decodeURIComponent(username)}:${decodeURIComponent(password)}`;
  return { "Proxy-Authorization": `Basic ${Buffer.from(login).toString("base64")}` };
}
