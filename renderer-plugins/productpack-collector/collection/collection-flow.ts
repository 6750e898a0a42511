import { type CollectorApi, toolResult } from "../collector-api.ts";
import type { PageSnapshot } from "../page-snapshot.ts";
import { getActiveBrowserSnapshot } from "../tab-pages/tab-page-snapshot.ts";
import { summarizeCollectionOutcome } from "./collection-outcome.ts";
import { setProductCoverFromMainImage } from "./product-cover.ts";
import { type CollectionPreflight, preflightSnapshot } from "./product-preflight.ts";
import { attachRemoteMedia } from "./remote-media.ts";
import { enrichPlatformSnapshot } from "./url-snapshot.ts";

type FlowApi = Pick<CollectorApi, "agent" | "network" | "models" | "i18n">;

export type CollectionResult = Awaited<ReturnType<typeof writeSnapshot>>;

/** Makes a product of a page; a dry run only tells what it would hold. */
export async function collectSnapshot(api: FlowApi, snapshot: PageSnapshot, { dryRun = false } = {}) {
  if (!dryRun) return writeSnapshot(api, snapshot);
  return { ok: true, dryRun: true, ...preflightSnapshot(await enrichPlatformSnapshot(api, snapshot)) };
}

/** The same for the page that the embedded browser shows. */
export async function collectCurrentPage(api: FlowApi, options: { dryRun?: boolean } = {}) {
  const snapshot = await getActiveBrowserSnapshot(api.i18n.t("productpackCollector.errors.noBrowser"));
  return collectSnapshot(api, snapshot, options);
}

/** Once the product is there, nothing that fails takes it back: the result tells what is missing. */
export async function writeSnapshot(api: FlowApi, snapshot: PageSnapshot) {
  const preflight = preflightSnapshot(await enrichPlatformSnapshot(api, snapshot));
  const { productPack, provenance } = preflight;
  const metadata = { ...productPack, provenance };
  const { assetId, linkedCount, version } = await createProduct(api, preflight, metadata, snapshot.url);
  await completeProduct(api, { assetId, version, metadata });
  const attachResult = await attachRemoteMedia(api, assetId, productPack.media ?? []);
  const coverResult = await setProductCoverFromMainImage(api, assetId, attachResult.files);
  const writeResult = summarizeCollectionOutcome(preflight, attachResult, coverResult);
  window.dispatchEvent(new Event("qv:refresh-library"));
  return {
    ok: true,
    outcome: writeResult.media.status === "failed" ? "partial" : "completed",
    assetId,
    linkedCount,
    attachResult,
    coverResult,
    writeResult,
    ...preflight,
  };
}

interface CreatedProduct {
  assetId?: string;
  version?: number;
  linkedCount?: number;
}

async function createProduct(
  { agent, i18n }: FlowApi,
  { site, productPack }: CollectionPreflight,
  metadata: object,
  snapshotUrl = "",
) {
  const { title, sku, sourcePlatform, sourceUrl } = productPack;
  const answer = await agent.callTool("asset.product.create_package", {
    title,
    sku: sku || "",
    platform: sourcePlatform || site.siteId,
    sourceUrl: sourceUrl || snapshotUrl,
    metadata,
    linkedAssetIds: [],
  });
  const { assetId, version, linkedCount = 0 } = toolResult<CreatedProduct>(answer) ?? {};
  if (!assetId) throw new Error(i18n.t("productpackCollector.errors.noAssetId"));
  return { assetId, linkedCount, version: Number(version) || 1 };
}

/** A new product says of itself that it was made by hand; only a change can say where it was collected. */
async function completeProduct(
  { agent }: FlowApi,
  { assetId, version, metadata }: { assetId: string; version: number; metadata: object },
): Promise<void> {
  const change = { assetId, expectedVersion: version, metadata, linkedAssetIds: [] };
  await agent.callTool("asset.product.upsert_metadata", change).catch(() => {}); // somebody else has changed it already
}
