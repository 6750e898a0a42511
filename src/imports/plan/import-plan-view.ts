import type { TargetProject } from "../dropped-items.ts";

/** What the server says an import of one source would do; the fields that the plan reads. */
export interface ImportPreflight {
  preflightVersion: string;
  /** The way by which the source is imported. */
  entrypoint?: string;
  readOnly: boolean;
  status: PlanStatus;
  totals: Record<PlanMetric, number>;
  storage: { requiredBytes: number; availableBytes: number | null; enoughSpace: boolean | null };
  risks: string[];
  items: PreflightItem[];
}

export interface PreflightItem {
  itemId: string;
  displayName: string;
  decision: string;
  reason?: string | null;
  fileCount?: number;
  bytes?: number;
  existingAssetId?: string | null;
}

type PlanStatus = "ready" | "review" | "blocked";
type PlanMetric = (typeof PLAN_METRICS)[number];

/** All sources of an import as one plan. */
export interface ImportPreflightView extends Omit<ImportPreflight, "preflightVersion"> {
  preflightVersion: "plivora.import-preflight-view.v1";
  readOnly: true;
  /** A project that is still to be made has no id. */
  targetCollection: PlanTarget | null;
  sourceCount: number;
}

export type PlanTarget = Partial<Pick<TargetProject, "id">> & Pick<TargetProject, "name">;

export const PLAN_METRICS = ["items", "files", "bytes", "create", "reused", "ignored", "review", "failed"] as const;
export const IMPORT_PREFLIGHT_VERSION = "plivora.import-preflight.v1";

export function aggregateImportPreflights(
  records: readonly (Partial<ImportPreflight> | null | undefined)[],
  targetCollection: PlanTarget | null,
): ImportPreflightView {
  const sources = records.filter((record) => record != null).filter(({ preflightVersion }) => preflightVersion);
  const sumOf = (value: (source: Partial<ImportPreflight>) => unknown) =>
    sources.reduce((sum, source) => sum + amount(value(source)), 0);
  const totals = Object.fromEntries(
    PLAN_METRICS.map((metric) => [metric, sumOf((source) => source.totals?.[metric])]),
  ) as Record<PlanMetric, number>;

  const requiredBytes = sumOf(({ storage }) => storage?.requiredBytes);
  const measured = sources.flatMap(({ storage }) => storage?.availableBytes ?? []).filter(Number.isFinite);
  const availableBytes = measured.length > 0 ? Math.min(...measured) : null;
  const enoughSpace = availableBytes === null ? null : availableBytes >= requiredBytes;

  const risks = new Set(sources.flatMap((source) => source.risks ?? []).map(String));
  if (enoughSpace === false) risks.add("insufficient_space");
  // The import of an Eagle library passes over damaged items; whatever else is imported has to be whole.
  const staysOpen = totals.failed < totals.items && sources.every(({ entrypoint }) => entrypoint === "eagle-library");
  if (staysOpen && risks.delete("failed_items")) risks.add("damaged_items");
  const isBlocked = sources.length === 0 || (totals.failed > 0 && !staysOpen) || enoughSpace === false;
  return {
    preflightVersion: "plivora.import-preflight-view.v1",
    readOnly: true,
    status: isBlocked ? "blocked" : totals.review + totals.failed > 0 ? "review" : "ready",
    totals,
    storage: { requiredBytes, availableBytes, enoughSpace },
    risks: [...risks],
    targetCollection,
    items: sources.flatMap(({ items }) => items ?? []),
    sourceCount: sources.length,
  };
}

/** Stands for a source that can't be previewed, and blocks the plan. */
export function failedSourcePreflight(displayName = "Import source"): ImportPreflight {
  return {
    preflightVersion: IMPORT_PREFLIGHT_VERSION,
    readOnly: true,
    status: "blocked",
    totals: { items: 1, files: 0, bytes: 0, create: 0, reused: 0, ignored: 0, review: 0, failed: 1 },
    storage: { requiredBytes: 0, availableBytes: null, enoughSpace: null },
    risks: ["failed_items"],
    items: [{ itemId: "invalid-source", displayName, decision: "failed" }],
  };
}

/** Reasons to look at an item that have to do with what it lacks, not with an asset that is there already. */
const PACKAGE_FAULTS: ReadonlySet<string> = new Set([
  "package_requires_review",
  "invalid_3mf_structure",
  "damaged_3mf_archive",
  "damaged_zip_archive",
  "empty_archive",
  "unknown_format",
]);

/** Such an item is only pointed out: it comes in like any other. */
export function isIncomplete({ decision, reason }: PreflightItem): boolean {
  return decision === "review" && PACKAGE_FAULTS.has(reason ?? "");
}

function amount(value: unknown): number {
  return typeof value === "number" && Number.isFinite(value) && value >= 0 ? value : 0;
}
