/** How severe a shortcoming is: errors keep a product from a channel. */
export type ReadinessLevel = "error" | "warning" | "suggestion";

/** Where in the product an issue can be mended. */
export type ReadinessTarget =
  | { kind: "field"; field: string }
  | { kind: "media"; field: string }
  | { kind: "variant"; field: string; index: number; sku: string };

export interface ReadinessIssue {
  field: string;
  label: string;
  severity: ReadinessSeverity;
  message: string;
  fixAction: string;
  target: ReadinessTarget;
}

export type ReadinessSeverity = "required" | "warning" | "suggestion";

/** How complete a product is for one sales channel. */
export interface ChannelReadiness {
  /** The channel by whose rules the product was checked. */
  platform: string;
  /** From 0 to 100. */
  readiness: number;
  status: "blocked" | "needs_work" | "ready";
  errors: ReadinessIssue[];
  /** The errors once more, under their older name. */
  missing: ReadinessIssue[];
  warnings: ReadinessIssue[];
  suggestions: ReadinessIssue[];
  /** Of all issues, also of those that the lists leave out. */
  issueCounts: Record<ReadinessLevel, number>;
  imageCount: number;
  checkedAt: string;
  /** These four only when nobody knows the requested channel, and the general rules took its place. */
  requestedPlatform?: string;
  validationPlatform?: string;
  fallback?: true;
  fallbackReason?: "unknown_channel";
}

export interface ReadinessAnswer {
  success: true;
  assetId: string;
  checkedAt: string;
  /** Stays the same while nothing changes that the check looks at. */
  snapshot: string;
  platforms: (ChannelReadiness & {
    snapshot: string;
    /** Where each list goes on; null for a list that is whole. */
    issueCursors: Record<ReadinessLevel, string | null>;
  })[];
}

export interface ReadinessIssuePage {
  success: true;
  assetId: string;
  platform: string;
  level: ReadinessLevel;
  snapshot: string;
  total: number;
  items: ReadinessIssue[];
  nextCursor: string | null;
}
