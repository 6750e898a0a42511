import { ApiError } from "../../shell/api.ts";
import { byId, el } from "../../shell/element.ts";
import { failureReason, withoutSystemCall } from "../../shell/failure-reason.ts";
import { type TextKey, translate, translateKey } from "../../shell/i18n.ts";
import { showToast, type ToastKind } from "../../shell/toast.ts";
import { type ProgressTone, showFolderProgress, showFolderReceipt } from "../dialog/folder-pane.ts";
import { closeImportModal, isImportModalOpen } from "../dialog/import-dialog.ts";
import { library } from "../library-access.ts";
import {
  isPassedOver,
  OUTCOMES,
  type Outcome,
  type OutcomeCounts,
  outcomeOf,
  type Receipt,
  type ReceiptItem,
  urgentFirst,
} from "./receipt-tally.ts";
import { describeUnsupported } from "./unsupported-kinds.ts";

const MAX_LISTED = 200;

const COUNTS = {
  imported: { key: "settings.importReceiptImported", tone: "tone-ok" },
  reused: { key: "settings.importReceiptReused", tone: "tone-quiet" },
  ignored: { key: "settings.importReceiptIgnored", tone: "tone-quiet" },
  review: { key: "settings.importReceiptReview", tone: "tone-warn" },
  failed: { key: "settings.importReceiptFailed", tone: "tone-danger" },
} as const satisfies Record<Outcome, unknown>;

/** Why something stayed out, by the server's reason. */
const SUFFIXES_OF_IGNORED: ReadonlyMap<string, TextKey> = new Map<string, TextKey>([
  ["unsupported_extension", "settings.unsupportedFileSuffix"],
  ["unsupported_filesystem_entry", "settings.unsupportedFileSuffix"],
  ["symbolic_link_not_followed", "settings.linkSuffix"],
  ["storage_folder", "settings.storageFolderSuffix"],
  ["directory_unreadable", "settings.unreadableSuffix"],
  ["file_unreadable", "settings.unreadableSuffix"],
  ["folder_depth_limit", "settings.tooDeepSuffix"],
]);

interface ReceiptDetails {
  status: string;
  runId?: string;
  /** Whether another review of the same sources asks again about what waits. */
  asksAgain: boolean;
}

/** Says what became of everything: in the folder pane, and in a notice when the dialog has been closed meanwhile. */
export function showImportReceipt(receipt: Receipt, { status, runId, asksAgain }: ReceiptDetails): void {
  const { counts, items } = receipt;
  const attributes = { "data-status": status, ...(runId && { "data-run-id": runId }) };
  const sum = el("p", { className: "receipt-counts num", ...attributes });
  sum.append(...OUTCOMES.flatMap((outcome, index) => [index > 0 ? " · " : "", countLabel(outcome, counts[outcome])]));
  const listed = urgentFirst(items, outcomeOf).slice(0, MAX_LISTED);
  const list = el("ul", { className: "receipt-items" }, ...listed.map(receiptRow));
  const more =
    items.length > MAX_LISTED ? [el("p", { className: "hint" }, translate("settings.moreCount", items.length))] : [];
  const hints = [counts.review > 0 && asksAgain ? translate("settings.reviewHint") : "", describeUnsupported(items)];
  showFolderReceipt([sum, ...hints.filter(Boolean).map((hint) => el("p", { className: "hint" }, hint)), list, ...more]);

  const isStopped = status === "cancelled";
  const tone = isStopped ? "warn" : toneOf(counts);
  const stopped = translate("settings.stoppedMsg", counts.imported);
  showFolderProgress(isStopped ? stopped : translate("settings.importReceiptTitle"), tone);
  if (!isImportModalOpen()) showToast(isStopped ? stopped : describeCounts(counts), TOASTS[tone], NOTICE_MS);
}

const NOTICE_MS = 7000;
const TOASTS: Record<ProgressTone, ToastKind> = { ok: "success", warn: "warning", danger: "error" };

/** One listener opens the asset that an item was recognised as. */
export function bindImportReceipt(): void {
  byId("import-results")?.addEventListener("click", ({ target }) => {
    const button = (target as Element).closest<HTMLButtonElement>("button[data-asset-id]");
    if (button) void viewExistingAsset(button);
  });
}

function toneOf({ failed, review }: OutcomeCounts): ProgressTone {
  if (failed > 0) return "danger";
  return review > 0 ? "warn" : "ok";
}

function countLabel(outcome: Outcome, count: number): HTMLElement {
  const { key, tone } = COUNTS[outcome];
  return el("span", { className: count > 0 ? tone : "tone-quiet" }, translate(key, count));
}

function describeCounts(counts: OutcomeCounts): string {
  const found = OUTCOMES.filter((outcome) => counts[outcome] > 0);
  const parts = found.map((outcome) => translate(COUNTS[outcome].key, counts[outcome]));
  return [translate("settings.importReceiptTitle"), ...parts].join(" · ");
}

const TONES: Partial<Record<ReturnType<typeof outcomeOf>, string>> = {
  failed: "tone-danger",
  review: "tone-warn",
  imported: "",
};

function receiptRow(item: ReceiptItem): HTMLElement {
  const outcome = outcomeOf(item);
  const assetId = item.existingId ?? item.dupeOfId;
  const isRecognised = outcome === "review" || outcome === "reused" || outcome === "ignored";
  return el(
    "li",
    { className: TONES[outcome] ?? "tone-quiet" },
    el("span", {}, describeItem(item, outcome)),
    isRecognised && assetId
      ? el(
          "button",
          { type: "button", className: "btn btn-quiet btn-small", "data-asset-id": assetId },
          translate("settings.viewExistingAsset"),
        )
      : null,
  );
}

function describeItem(item: ReceiptItem, outcome: ReturnType<typeof outcomeOf>): string {
  const unknown = translate("settings.existingEntry");
  const name = item.name || unknown;
  const existing = item.existingName || item.dupeOfName || unknown;
  if (outcome === "failed") return `${name}: ${withoutSystemCall(item.error || translate("settings.importFailed"))}`;
  if (outcome === "review") {
    const files = translate("importReceipt.files", item.files ?? 1);
    return `${name} · ${files} ${translate("settings.reviewItemSuffix", existing)}`;
  }
  if (outcome === "reused") return `${name} ${translate("settings.reusedItemSuffix", existing)}`;
  if (outcome === "pending") return `${name} · ${translate("importReceipt.outcome.pending")}`;
  return outcome === "ignored" ? `${name} ${describeIgnored(item)}` : name;
}

/** "(can't be read; check its permissions)"; empty where the name says enough. */
export function describeIgnored(item: ReceiptItem): string {
  const suffix = item.reason ? SUFFIXES_OF_IGNORED.get(item.reason) : undefined;
  if (suffix) return translateKey(suffix);
  return isPassedOver(item) ? translate("settings.ignoredItemSuffix") : "";
}

async function viewExistingAsset(button: HTMLButtonElement): Promise<void> {
  button.disabled = true;
  button.ariaBusy = "true";
  button.textContent = translate("settings.viewExistingAssetLoading");
  try {
    if (await library.openDetailById(button.dataset.assetId!)) {
      closeImportModal();
      return;
    }
    showToast(translate("settings.existingAssetUnavailable"), "error");
  } catch (error) {
    const isGone = error instanceof ApiError && error.status === 404;
    showToast(isGone ? translate("settings.existingAssetUnavailable") : failureReason(error), "error");
  }
  button.disabled = false;
  button.ariaBusy = "false";
  button.textContent = translate("settings.viewExistingAsset");
}
