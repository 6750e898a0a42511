import { collectCurrentPage, collectSnapshot } from "./collection/collection-flow.ts";
import { preflightSnapshot } from "./collection/product-preflight.ts";
import { fetchUrlSnapshot } from "./collection/url-snapshot.ts";
import type { CollectorApi, CollectorTool } from "./collector-api.ts";
import { describeAdvancedLoginBoundary } from "./security-boundary.ts";
import { adapterMarketplace } from "./sites/site-adapters.ts";
import { detectSite } from "./sites/site-registry.ts";

interface ToolArguments {
  url?: string;
  title?: string;
  html?: string;
  dryRun?: boolean;
}

const TEXT = { type: "string" };
/** A tool that only thinks: it reaches neither the library nor the network. */
const PURE = { effect: "pure", riskLevel: "L0", idempotency: "supported" } as const;

/** What the assistant can have the collector do with a page that the embedded browser shows. */
export function createCurrentPageTool(api: CollectorApi): CollectorTool {
  return {
    name: "productpack.collectCurrentPage",
    description: api.i18n.t("productpackCollector.tools.collectCurrent.description"),
    effect: "asset-write",
    riskLevel: "L2",
    idempotency: "none",
    parameters: schemaOf({ dryRun: dryRunOption(api) }),
    handler: (args) => collectCurrentPage(api, { dryRun: Boolean(readArguments(args).dryRun) }),
  };
}

/** What it can have it do everywhere. */
export function createTools(api: CollectorApi): CollectorTool[] {
  const describe = (name: string) => api.i18n.t(`productpackCollector.tools.${name}.description`);
  return [
    {
      name: "productpack.collectUrl",
      description: describe("collectUrl"),
      effect: "network",
      riskLevel: "L3",
      idempotency: "none",
      parameters: schemaOf({ url: { ...TEXT, description: describe("url") }, dryRun: dryRunOption(api) }, ["url"]),
      async handler(args) {
        const { url = "", dryRun } = readArguments(args);
        return collectSnapshot(api, await fetchUrlSnapshot(api, url), { dryRun: Boolean(dryRun) });
      },
    },
    {
      name: "productpack.detectSite",
      description: describe("detectSite"),
      ...PURE,
      parameters: schemaOf({ url: TEXT, html: TEXT }),
      handler(args) {
        const { url = "", html = "" } = readArguments(args);
        return detectSite(url, html);
      },
    },
    {
      name: "productpack.normalizeRaw",
      description: describe("normalizeRaw"),
      ...PURE,
      parameters: schemaOf({ url: TEXT, title: TEXT, html: TEXT }, ["html"]),
      handler(args) {
        const { url = "", title = "", html = "" } = readArguments(args);
        return preflightSnapshot({ url, title, html, images: [], links: [] });
      },
    },
    {
      name: "productpack.listAdapters",
      description: describe("listAdapters"),
      ...PURE,
      parameters: schemaOf({}),
      handler: adapterMarketplace,
    },
    {
      name: "productpack.describeSecurityBoundary",
      description: describe("securityBoundary"),
      ...PURE,
      parameters: schemaOf({}),
      handler: describeAdvancedLoginBoundary,
    },
  ];
}

function schemaOf(properties: object, required: readonly string[] = []) {
  return { type: "object", properties, required, additionalProperties: false };
}

function dryRunOption({ i18n }: CollectorApi) {
  return { type: "boolean", description: i18n.t("productpackCollector.tools.dryRun.description") };
}

function readArguments(args: unknown): ToolArguments {
  return (args ?? {}) as ToolArguments;
}
