import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import type { ReadinessLevel } from "../../../common/product/readiness.ts";

/** What a channel looks at beside the product's record, and which of its issues are wanted. */
export interface ReadinessContext {
  assetId: string;
  files: readonly AssetFileEntry[];
  linkedAssets: readonly { id: string; files: readonly AssetFileEntry[] }[];
  /** So many of each level are listed; without it all. */
  issueLimitPerLevel?: number;
  /** With it, only these are listed, and none of another level. */
  issueWindow?: { level: ReadinessLevel; offset: number; limit: number };
}
