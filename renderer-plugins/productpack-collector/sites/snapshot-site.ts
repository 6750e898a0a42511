import type { PageSnapshot } from "../page-snapshot.ts";
import type { SiteDetection } from "../readers/site-detection.ts";
import { detectSite } from "./site-registry.ts";

/** Makes a page count as a shop's product page: the shop has answered with its own record of the product. */
const PRODUCT_RECORD_MARK = "shopifyProductJson schema.org/Product";

export function detectSnapshotSite({ url = "", html = "", platformPayloads }: PageSnapshot): SiteDetection {
  const hasProductRecord = Boolean(platformPayloads?.shopifyProductJson?.data);
  return detectSite(url, `${html}\n${hasProductRecord ? PRODUCT_RECORD_MARK : ""}`);
}
