/** Answers a JSON record about the caller's own public address: `ip`, `country`, `city`, `org`. */
export const IP_INFORMATION_URL = "https://ipinfo.io/json";

/** Hosts in China that are slow or closed to foreign callers: they and their subdomains are reached without the proxy. */
export const DIRECT_ROUTE_DOMAINS = ["bambulab.cn", "bambulab.com.cn", "makerworld.com.cn"] as const;
