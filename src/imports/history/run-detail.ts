import { el } from "../../shell/element.ts";
import { withoutSystemCall } from "../../shell/failure-reason.ts";
import { translate, translateKey } from "../../shell/i18n.ts";
import { describeIgnored } from "../runs/import-receipt.ts";
import { isPassedOver, urgentFirst } from "../runs/receipt-tally.ts";
import { describeUnsupported } from "../runs/unsupported-kinds.ts";
import { entrypointLabel, type ImportRun, isFinished, statusClass, statusLabel } from "./run-texts.ts";

/** What can be done with a run; the names stand on the buttons. */
export type RunAction = "back" | "retry" | "undo" | "diagnostics";

/** One import with all of its items, and with what can still be done about it. */
export function runDetail(run: ImportRun): HTMLElement[] {
  const { runId, processed = 0, total = 0, items = [] } = run;
  const counts = countRunItems(run);
  return [
    el(
      "div",
      { className: "run-head" },
      actionButton("back", "common.back", "btn btn-small"),
      el(
        "div",
        { className: "cut" },
        el("p", { className: "title cut" }, entrypointLabel(run)),
        el("p", { className: "hint cut", title: runId }, runId),
      ),
      el("span", { className: statusClass(run) }, statusLabel(run)),
    ),
    el(
      "p",
      { className: "num" },
      [
        translate("importReceipt.processed", processed, total),
        translate("importReceipt.imported", counts.imported ?? 0),
        translate("importReceipt.review", (counts.review ?? 0) + items.filter(isLeftOut).length),
        translate("importReceipt.failed", counts.failed ?? 0),
      ].join(" · "),
    ),
    ...hintsAbout(run, counts).map((hint) => el("p", { className: "hint" }, hint)),
    items.length > 0
      ? el(
          "ul",
          { className: "run-items scroll", tabIndex: 0 },
          ...urgentFirst(items, ({ status }) => status).map(itemRow),
        )
      : el("p", { className: "hint" }, translate("importReceipt.noItems")),
    el("div", { className: "actions run-actions" }, ...actionsFor(run, counts)),
  ];
}

/** Of a kind that nobody knows, or in a folder that can't be read; not what is ignored because it is there already. */
function isLeftOut(item: RunItem): boolean {
  return (item.status === "ignored" && !isPassedOver(item)) || lacksLookalikes(item);
}

/** An asset that was made of several files, but not of all. */
function lacksLookalikes({ reason }: RunItem): boolean {
  return reason === "lookalikes_left_out";
}

function hintsAbout({ items = [], entrypoint }: ImportRun, { review = 0 }: Record<string, number>): string[] {
  const canAnswer = review > 0 && entrypoint !== "eagle-library";
  return [canAnswer ? translate("importReceipt.reviewHint") : "", describeUnsupported(items)].filter(Boolean);
}

/** How many items had each outcome; those that were never reached are pending. */
function countRunItems({ items = [] }: Pick<ImportRun, "items">): Record<string, number> {
  const counts: Record<string, number> = { imported: 0, reused: 0, ignored: 0, review: 0, failed: 0, pending: 0 };
  for (const { status } of items) counts[status] = (counts[status] ?? 0) + 1;
  return counts;
}

function actionsFor(run: ImportRun, counts: Record<string, number>): HTMLElement[] {
  const { status, items = [] } = run;
  const isIncomplete = (counts.failed ?? 0) + (counts.pending ?? 0) > 0;
  const canRetry = (status === "failed" || status === "cancelled") && isIncomplete;
  const canUndo = isFinished(run) && items.some((item) => item.status === "imported" && item.assetName);
  return [
    ...(canUndo ? [actionButton("undo", "importReceipt.undo", "btn btn-quiet danger")] : []),
    actionButton("diagnostics", "importReceipt.diagnostics", "btn"),
    ...(canRetry ? [actionButton("retry", "importReceipt.retry", "btn btn-primary")] : []),
  ];
}

const TONES: Readonly<Record<string, string>> = { failed: "tone-danger", review: "tone-warn" };

type RunItem = NonNullable<ImportRun["items"]>[number];

function itemRow(item: RunItem): HTMLElement {
  const { files = 1, status } = item;
  const label = describeItem(item);
  const extent = status === "review" && el("span", { className: "meta num" }, translate("importReceipt.files", files));
  const key = status === "imported" && isDeleted(item) ? "deleted" : status;
  const outcome = el("span", { className: TONES[status] ?? "" }, translateKey(`importReceipt.outcome.${key}`));
  return el(
    "li",
    { className: "file-row" },
    el("span", { className: "cut", dir: "auto", title: label }, label),
    extent,
    el("span", { className: "meta" }, outcome),
  );
}

/** Also by the undoing of its import. */
function isDeleted({ assetId, assetName }: RunItem): boolean {
  return Boolean(assetId) && !assetName;
}

/** With the reason why it stayed out. */
function describeItem(item: RunItem): string {
  const label = item.name || item.itemId;
  if (lacksLookalikes(item)) return `${label} ${translate("importReceipt.lookalikes")}`;
  if (item.status === "failed" && item.error) return `${label}: ${withoutSystemCall(item.error)}`;
  return item.status === "ignored" ? `${label} ${describeIgnored(item)}` : label;
}

function actionButton(
  action: RunAction,
  key: "common.back" | "importReceipt.retry" | "importReceipt.diagnostics" | "importReceipt.undo",
  className: string,
): HTMLElement {
  return el("button", { type: "button", className, "data-action": action }, translate(key));
}
