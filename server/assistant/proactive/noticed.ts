import type { Database } from "better-sqlite3";
import type { LanguageModel } from "../../ai/llm.ts";
import type { AssetServices } from "../../assets/asset-services.ts";
import type { ThinAssetRecord } from "../../db/asset-record.ts";
import type { AssetVectors } from "../search/asset-vectors.ts";
import type { AgentSuggestion } from "./suggestions.ts";

/** What the assistant looks at new assets with. */
export interface DetectionServices extends Pick<AssetServices, "getModelById"> {
  db: Database;
  DIRS: { downloads: string };
  languageModel: Pick<LanguageModel, "callLLM">;
  assetVectors: Pick<AssetVectors, "findLargestCluster">;
}

export interface Noticed extends Omit<AgentSuggestion, "suggestionId" | "impact"> {
  /** The assets that nobody would miss. */
  surplus?: readonly ThinAssetRecord[];
}

/** Looks for one thing among new assets. */
export type Detector = (services: DetectionServices, batch: readonly ThinAssetRecord[]) => Promise<Noticed | null>;
