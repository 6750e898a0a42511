/** Answers a JSON record about the caller's own public address: `ip`, `country`, `city`, `org`. */
export const IP_INFORMATION_URL = "https://ipinfo.io/json";

/** Lists the official plug-ins. They are downloaded from its host, which is yet to get its real name. */
export const DEFAULT_PLUGIN_CATALOG_URL = "https://plugins.plivora.invalid/plugins/index.json";

/** Hosts in China that are slow or closed to foreign callers: they and their subdomains are reached without the proxy. */
export const DIRECT_ROUTE_DOMAINS = ["bambulab.cn", "bambulab.com.cn", "makerworld.com.cn"] as const;

/** Shows a product of the marketplace Taobao, whose number follows as `id`. */
export const TAOBAO_PRODUCT_PAGE = "https://item.taobao.com/item.htm";

/** The model sites: each with its interface for programs, the pages that people see, and the domain of all its hosts. */
export const PRINTABLES_SITE = {
  api: "https://api.printables.com",
  media: "https://media.printables.com",
  web: "https://www.printables.com",
} as const;
export const THINGIVERSE_SITE = {
  api: "https://api.thingiverse.com",
  web: "https://www.thingiverse.com",
  domain: "thingiverse.com",
} as const;
export const MY_MINI_FACTORY_SITE = {
  api: "https://www.myminifactory.com/api/v2",
  web: "https://www.myminifactory.com",
  domain: "myminifactory.com",
} as const;
export const SKETCHFAB_SITE = { api: "https://api.sketchfab.com/v3", web: "https://sketchfab.com" } as const;

/** Where the accounts and designs of MakerWorld are asked for. China has hosts of its own. */
export const BAMBU_LAB_API = { global: "https://api.bambulab.com", china: "https://api.bambulab.cn" } as const;
export const MAKERWORLD_CHINA_DOMAIN = "makerworld.com.cn";

/** Where crashes are reported, once the user has agreed to that. The host is yet to get its real name. */
export const DEFAULT_CRASH_REPORT_URL = "https://crash-reports.plivora.invalid/report";

/** The folder with the newest version and its description. The host is yet to get its real name. */
export const DEFAULT_UPDATE_URL = "https://updates.plivora.invalid/plivora/win/x64/beta/";
