import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";

/**
 * The library's records as the server answers them. Only what every answer holds is certain: the results of a
 * semantic search, for one, carry little more than an asset's id, name and tags.
 */
export interface Asset {
  id: string;
  name: string;
  tags: string[];
  code?: string | null;
  cover?: string | null;
  source?: string | null;
  sourceUrl?: string | null;
  /** The asset's identifier at its source. */
  modelId?: string | null;
  folder?: string | null;
  rating?: number;
  printCount?: number;
  notes?: string;
  /** ISO time. */
  addedAt?: string | null;
  collectionId?: string | null;
  deleted?: boolean;
  deletedAt?: string | null;
  groupId?: string | null;
  groupName?: string | null;
  files?: AssetFileEntry[];
  /** Older imports kept a record for each picture, newer ones its name. */
  images?: (string | { url?: string; localPath?: string; name?: string })[];
  /** Millimetres. */
  dimensions?: Dimensions | null;
  health?: AssetHealth | null;
  volumeCm3?: number | null;
  triangles?: number | null;
  assetType?: string;
  version?: number;
  hasDownloads?: boolean;
  storageMode?: string;
  totalSizeBytes?: number;
  isFavorite?: boolean;
  colorLabel?: string | null;
  sortOrder?: number;
  /** What the analysis found out; its fields differ by asset type. */
  properties?: Record<string, unknown> | null;
  mime_type?: string | null;
  analysis_status?: string | null;
  preview_status?: string | null;
  inbox_status?: string;
  sync_state?: string;
}

export interface Dimensions {
  x: number;
  y: number;
  z: number;
}

interface AssetHealth {
  status: string;
  issues?: string[];
  checkedAt?: string;
}

/** A project, or a smart view with its rules. */
export interface Collection {
  id: string;
  name: string;
  color?: string | null;
  parentId?: string | null;
  type?: string | null;
  rules?: SmartRule[];
  pinned?: boolean | number;
  sortOrder?: number;
  createdAt?: string;
}

export interface SmartRule {
  field: string;
  op: string;
  value: string;
}
