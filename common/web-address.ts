import { type Check, RefusedValue, suchThat, text } from "./exact-record.ts";

export type WebScheme = "http:" | "https:";

/** The address of a host in the web, without anybody's name or password. */
export function webAddress(...schemes: readonly WebScheme[]): Check<URL> {
  return (value) => {
    const address = text()(value);
    if (!URL.canParse(address)) throw new RefusedValue();
    const url = new URL(address);
    if (!schemes.includes(url.protocol as WebScheme) || url.username || url.password) throw new RefusedValue();
    return url;
  };
}

/** A web address in the one spelling that all its spellings lead to: `https://shop.example/`, not `HTTPS://Shop.example`. */
export function canonicalAddress(...schemes: readonly WebScheme[]): Check<string> {
  const checkAddress = webAddress(...schemes);
  return suchThat(text(), (address) => checkAddress(address).href === address);
}
