import { formatSize } from "../../shell/display-values.ts";
import { byId, el, setHidden, setText } from "../../shell/element.ts";
import { failureReason } from "../../shell/failure-reason.ts";
import { type TextKey, translate, translateKey } from "../../shell/i18n.ts";
import { icon } from "../../shell/icon-element.ts";
import { showToast } from "../../shell/toast.ts";
import { grouped } from "../../texts/wording.ts";
import { dialogState, endTurns, type GroupingStrategy, type ImportMode } from "../dialog/dialog-state.ts";
import { dropPreparedImports } from "../dialog/held-tickets.ts";
import { leavePreflight, showPlanPane } from "../dialog/import-dialog.ts";
import type { FolderSourceSummary } from "../folder-sources.ts";
import { isPassedOver } from "../runs/receipt-tally.ts";
import { describeUnsupported } from "../runs/unsupported-kinds.ts";
import type { DuplicateCandidate } from "./duplicate-candidates.ts";
import { bindDuplicates, showDuplicates } from "./duplicate-list.ts";
import { type ImportPreflightView, isIncomplete, PLAN_METRICS } from "./import-plan-view.ts";
import { packageRow, sortPackages } from "./package-rows.ts";
import type { PreviewedUnit } from "./source-previews.ts";

interface PlanDetails {
  /** The pane that "Back" leads to. */
  mode: ImportMode;
  confirm: () => Promise<void>;
  /** Builds the plan anew after a choice that changes it; without it, choices only travel with the import. */
  previewAgain?: () => Promise<void>;
  sourceKind?: FolderSourceSummary["kind"];
  grouping?: { executableUnits?: number };
  packages?: readonly PreviewedUnit[];
  duplicates?: readonly DuplicateCandidate[];
  warnings?: readonly string[];
  /** Why sources can't be imported, one sentence each. */
  failures?: readonly string[];
}

const MAX_PACKAGES = 100;
const FAILURE_NOTICE_MS = 9000;
const BLOCKING_RISKS: ReadonlySet<string> = new Set(["failed_items", "insufficient_space"]);

let previewAgain: PlanDetails["previewAgain"];
/** Whether the plan is made anew because of an answer about one duplicate. */
let keepsPlaces = false;

export function initPlanPage(): void {
  byId("preflight-back-btn")?.addEventListener("click", () => {
    endTurns(); // a plan that is being built anew would come back
    dropPreparedImports();
    leavePreflight(dialogState.plan?.mode ?? "upload");
  });
  byId("preflight-confirm-btn")?.addEventListener("click", () => {
    const { plan } = dialogState;
    if (!plan) return;
    leavePreflight(plan.mode);
    void runPlan(plan.confirm);
  });
  const grouping = byId<HTMLSelectElement>("preflight-grouping-select");
  grouping?.addEventListener("change", () => {
    dialogState.grouping = grouping.value as GroupingStrategy;
    void rebuild(false);
  });
  bindDuplicates(rebuild);
}

/** Runs an import, and tells what to do when it fails as a whole. */
export async function runPlan(run: () => Promise<void>): Promise<void> {
  try {
    await run();
  } catch (error) {
    showToast(translate("importUi.executionFailedNextStep", failureReason(error)), "error", FAILURE_NOTICE_MS);
  }
}

/** Shows what an import would do, for the user to confirm or to leave. */
export function showImportPreflight(view: ImportPreflightView, details: PlanDetails): void {
  const isRebuilt = byId("import-preflight-pane")?.hidden === false;
  dialogState.plan = { confirm: details.confirm, mode: details.mode };
  previewAgain = details.previewAgain;
  showPlanPane();
  showHead(view, details);
  showMetrics(view);
  showTarget(view);
  showGrouping(view, details);
  showLines("preflight-risks", riskLines(view, details));
  showLines("preflight-decisions", decisionLines(view, details));
  showDuplicates(details.duplicates ?? [], view.items, isRebuilt && keepsPlaces);
  showLines(
    "preflight-packages",
    sortPackages(details.packages ?? [])
      .slice(0, MAX_PACKAGES)
      .map(packageRow),
  );
  allowConfirm(view.status !== "blocked");
  if (!isRebuilt) byId("preflight-title")?.focus();
}

/** What is shown isn't what would happen any more. Unless a new plan takes its place, there is only the way back. */
async function rebuild(afterAnswer: boolean): Promise<void> {
  if (!previewAgain) return;
  keepsPlaces = afterAnswer;
  allowConfirm(false);
  await previewAgain();
}

function allowConfirm(isAllowed: boolean): void {
  const confirm = byId<HTMLButtonElement>("preflight-confirm-btn");
  if (confirm) confirm.disabled = !isAllowed;
}

function showHead({ status }: ImportPreflightView, { sourceKind }: PlanDetails): void {
  const isEagle = sourceKind === "eagle-library";
  setLabel("preflight-title", isEagle ? "eagleMigration.preflightTitle" : "importPreflight.title");
  setLabel("preflight-hint", isEagle ? "eagleMigration.preflightHint" : "importPreflight.readOnlyHint");
  setLabel("preflight-status", `importPreflight.status.${status}`);
  const state = byId("preflight-status");
  if (state) state.className = `state ${status}`;
  const notice = byId("preflight-source-notice");
  if (!notice) return;
  notice.hidden = !isEagle;
  notice.replaceChildren(
    el("b", {}, translate("eagleMigration.noticeTitle")),
    el("p", { className: "hint" }, translate("eagleMigration.noticeBody")),
  );
}

function showMetrics({ totals }: ImportPreflightView): void {
  const metrics = PLAN_METRICS.map((metric) => {
    const value = totals[metric];
    const needsLook = value > 0 && (metric === "review" || metric === "failed");
    return el(
      "div",
      { className: value === 0 ? "zero" : needsLook ? "mark" : "" },
      el("dt", {}, translate(`importPreflight.metric.${metric}`)),
      el("dd", {}, metric === "bytes" ? formatSize(value) : grouped(value)),
    );
  });
  byId("preflight-metrics")?.replaceChildren(...metrics);
}

function showTarget({ targetCollection, storage }: ImportPreflightView): void {
  const { requiredBytes, availableBytes } = storage;
  const texts = {
    "preflight-target": targetCollection?.name ?? translate("importPreflight.libraryRoot"),
    "preflight-required-space": formatSize(requiredBytes),
    "preflight-available-space":
      availableBytes === null ? translate("importPreflight.unknownSpace") : formatSize(availableBytes),
  };
  for (const [id, text] of Object.entries(texts)) {
    const place = byId(id);
    if (place) Object.assign(place, { textContent: text, title: text });
  }
}

/** Only a single folder can be grouped in more than one way. */
function showGrouping({ totals }: ImportPreflightView, { grouping }: PlanDetails): void {
  const select = byId<HTMLSelectElement>("preflight-grouping-select");
  setHidden("preflight-grouping-row", !grouping);
  if (select) select.value = dialogState.grouping;
  const units = grouping?.executableUnits ?? totals.create;
  setText("preflight-grouping-hint", translate("importPreflight.groupingHint", units));
}

function riskLines(view: ImportPreflightView, { warnings, failures = [] }: PlanDetails): HTMLElement[] {
  const codes = new Set(view.risks);
  if (countDecisions(view).review === 0) codes.delete("review_required"); // it speaks of conflicts
  if (warnings?.includes("PRODUCTPACK_LEGACY_UNVERIFIED")) codes.add("legacy_productpack_unverified");
  return [
    ...[...codes].map((code) => line(BLOCKING_RISKS.has(code) ? "bad" : "warn", preflightRiskText(code))),
    ...failures.map((failure) => line("bad", failure)),
  ];
}

function preflightRiskText(code: string): string {
  const key = `importPreflight.risk.${code}`;
  const text = translateKey(key);
  return text === key ? translate("importPreflight.risk.unknown", code) : text;
}

const DECISIONS = [
  { decision: "create", key: "importPreflight.decisionCreate", iconName: "plus" },
  { decision: "reused", key: "importPreflight.decisionReuse", iconName: "link" },
  { decision: "mixed", key: "importPreflight.decisionMixed", iconName: "link" },
  { decision: "passedOver", key: "importPreflight.decisionIgnore", iconName: "skip-forward" },
  { decision: "unsupported", key: "importPreflight.decisionUnsupported", iconName: "skip-forward" },
  { decision: "review", key: "importPreflight.decisionReview", iconName: "triangle-alert" },
  { decision: "incomplete", key: "importPreflight.decisionIncomplete", iconName: "triangle-alert" },
] as const;

function decisionLines(view: ImportPreflightView, { sourceKind, packages }: PlanDetails): HTMLElement[] {
  const counts = countDecisions(view);
  const incomplete = view.items.filter(isIncomplete).map(({ displayName }) => displayName);
  const details: Partial<Record<string, string>> = {
    unsupported: describeUnsupported(namesAndReasons(view)),
    // Only folders are looked through so closely that it can be said what is missing.
    incomplete: packages ? translate("importPreflight.seePackages") : incomplete.join(", "),
  };
  const isEagle = sourceKind === "eagle-library"; // of its items, nobody is asked
  return DECISIONS.filter(({ decision }) => counts[decision] > 0).map(({ decision, key, iconName }) => {
    const text = translate(
      isEagle && decision === "review" ? "importPreflight.decisionConflict" : key,
      counts[decision],
    );
    return line(iconName === "triangle-alert" ? "warn" : "", text, iconName, details[decision]);
  });
}

function namesAndReasons({ items }: ImportPreflightView) {
  return items.map(({ displayName: name, reason }) => ({ name, reason }));
}

/** The server counts two things as ignored, and three as to be reviewed; the user is told them apart. */
function countDecisions({ totals, items }: ImportPreflightView) {
  const unsupported = items.filter((item) => item.decision === "ignored" && !isPassedOver(item)).length;
  const incomplete = items.filter(isIncomplete).length;
  const mixed = items.filter(({ reason }) => reason === "mixed_file_outcomes").length;
  const { create, reused, ignored } = totals;
  const review = totals.review - incomplete - mixed;
  return { create, reused, mixed, passedOver: ignored - unsupported, unsupported, review, incomplete };
}

function line(tone: "warn" | "bad" | "", text: string, iconName = "triangle-alert", detail = ""): HTMLElement {
  const explanation = detail && el("p", { className: "hint" }, detail);
  return el("div", { className: `line ${tone}` }, icon(iconName), el("div", {}, el("p", {}, text), explanation));
}

function showLines(id: string, lines: HTMLElement[]): void {
  const sheet = byId(id);
  if (!sheet) return;
  sheet.hidden = lines.length === 0;
  sheet.replaceChildren(...lines);
}

/** The key stays with the element, so that a change of the language keeps its present text. */
function setLabel(id: string, key: TextKey): void {
  const element = byId(id);
  if (!element) return;
  element.dataset.i18n = key;
  element.textContent = translateKey(key);
}
