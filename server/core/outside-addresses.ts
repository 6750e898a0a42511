/** Answers a JSON record about the caller's own public address: `ip`, `country`, `city`, `org`. */
export const IP_INFORMATION_URL = "https://ipinfo.io/json";

/** Lists the official plug-ins. They are downloaded from its host, which is yet to get its real name. */
export const DEFAULT_PLUGIN_CATALOG_URL = "https://plugins.plivora.invalid/plugins/index.json";

/** Hosts in China that are slow or closed to foreign callers: they and their subdomains are reached without the proxy. */
export const DIRECT_ROUTE_DOMAINS = ["bambulab.cn", "bambulab.com.cn", "makerworld.com.cn"] as const;

/** Shows a product of the marketplace Taobao, whose number follows as `id`. */
export const TAOBAO_PRODUCT_PAGE = "https://item.taobao.com/item.htm";
