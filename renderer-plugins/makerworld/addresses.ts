import { isAdmittedAddress } from "../shared/admitted-address.ts";
import type { Region } from "./makerworld.ts";
import { networkAccess } from "./manifest.json";

// Every host here must also be in `allowedDomains` of the manifest: the program lets the plug-in ask no other.

/** Where accounts, designs and downloads are asked for; a path follows. */
export const API_BASE: Readonly<Record<Region, string>> = {
  global: "https://api.bambulab.com",
  china: "https://api.bambulab.cn",
};

/** The pages that people see. */
export const WEB_SITE: Readonly<Record<Region, string>> = {
  global: "https://makerworld.com",
  china: "https://makerworld.com.cn",
};
export const REGIONS = Object.keys(WEB_SITE) as readonly Region[];

/** Answers a JSON record about the caller's own public address, with `ip` and `country`. */
export const IP_INFORMATION_URL = "https://ipinfo.io/json";

/** Whether the library may load a file or picture from where the cloud says that it is. */
export function isLoadable(address: string): boolean {
  return isAdmittedAddress(address, networkAccess.allowedDomains);
}
