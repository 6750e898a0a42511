import { translate, translateKey } from "../../shell/i18n.ts";

/** An import as the server's list names it. */
export interface ListedRun {
  runId: string;
  entrypoint?: string;
  status?: string;
  total?: number;
  processed?: number;
  cancelRequested?: boolean;
  /** Epoch milliseconds. */
  createdAt?: number;
  /** Missing until the end. */
  receipt?: { review?: number; failed?: number } | null;
}

interface RunItem {
  itemId: string;
  name?: string | null;
  /** The number of files in it. */
  files?: number;
  status: string;
  /** The asset that was made of it. */
  assetId?: string | null;
  /** Missing when that is in the trash, or has gone. */
  assetName?: string | null;
  reason?: string | null;
  error?: string | null;
}

export interface ImportRun extends ListedRun {
  items?: RunItem[];
  operation?: "create" | "attach";
  collectionId?: string | null;
  targetAssetId?: string | null;
}

const FINISHED: ReadonlySet<string> = new Set(["completed", "cancelled", "failed"]);
const STATE_TONES: Readonly<Record<string, string>> = { running: "", paused: "review", failed: "blocked" };

export function isFinished({ status }: Pick<ListedRun, "status">): boolean {
  return FINISHED.has(status ?? "");
}

/** Where the files came from; the fallback stands for a way that has no name here. */
export function entrypointLabel({ entrypoint = "" }: ListedRun, fallback = entrypoint): string {
  const key = `importMenu.entrypoint.${entrypoint}`;
  const label = translateKey(key);
  return label === key ? fallback : label;
}

/** Also says how many items stayed out: "Completed" alone would have people clear the disk that these are on. */
export function statusLabel({ status = "queued", receipt }: ListedRun): string {
  const key = `importMenu.status.${status}`;
  const label = translateKey(key);
  const text = label === key ? status : label;
  const { failed = 0, review = 0 } = receipt ?? {};
  const withFailed = failed > 0 && status !== "failed" ? translate("importMenu.statusWithFailed", text, failed) : text;
  return review > 0 ? translate("importMenu.statusWithReview", withFailed, review) : withFailed;
}

/** The class of the pill that carries the status. */
export function statusClass({ status = "queued", receipt }: ListedRun): string {
  return `state ${STATE_TONES[status] ?? (receipt?.failed ? "blocked" : receipt?.review ? "review" : "plain")}`;
}

export function progressLabel({ processed = 0, total = 0 }: ListedRun): string {
  return translate("importMenu.historyProgress", processed, total);
}
