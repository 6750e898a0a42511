/** Which marketplace a page belongs to, and whether it shows a product. */
export interface SiteDetection {
  /** "generic" for a page of no known marketplace. */
  siteId: string;
  siteName: string;
  pageType: "product" | "unknown";
  /** From 0 to 1. */
  confidence: number;
}
