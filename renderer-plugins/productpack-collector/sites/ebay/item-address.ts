import { parseAddress } from "../../text/addresses.ts";

/** The number of the item that an address shows, perhaps behind its title ("3d-vase"); empty when it shows none. */
export function getEbayItemId(pageAddress: string): string {
  const address = pageAddress.split(/[?#]/, 1)[0] ?? "";
  const number = address.match(/\/itm\/(?:[^/]+\/)??(\d+)(?=\/|$)/i) ?? address.match(/\/(\d+)\/?$/);
  return number?.[1] ?? "";
}

/** The seller's description stands on a page of its own, which the item's page shows within itself. */
export function buildEbayDescriptionUrl(pageAddress: string): string {
  const itemId = getEbayItemId(pageAddress);
  return itemId && `https://itm.ebaydesc.com/itmdesc/${itemId}`;
}

/** The main site comes last: the names of others begin with its own. */
const CURRENCY_OF_SITE = [
  ["ebay.co.uk", "GBP"],
  ["ebay.de", "EUR"],
  ["ebay.fr", "EUR"],
  ["ebay.it", "EUR"],
  ["ebay.es", "EUR"],
  ["ebay.ie", "EUR"],
  ["ebay.nl", "EUR"],
  ["ebay.ca", "CAD"],
  ["ebay.com.au", "AUD"],
  ["ebay.com.sg", "SGD"],
  ["ebay.com.hk", "HKD"],
  ["ebay.com", "USD"],
] as const;

export function currencyByUrl(pageAddress: string): string | undefined {
  const host = parseAddress(pageAddress)?.hostname ?? pageAddress.toLowerCase();
  return CURRENCY_OF_SITE.find(([site]) => host.includes(site))?.[1];
}
