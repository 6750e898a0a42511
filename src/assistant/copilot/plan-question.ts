/*
 * Puts the question of a waiting run into the chat as a card and carries out the answer. The
 * preview posts to the run's simulate path and fills a result area inside the card, so the
 * question stays open and can be previewed again. Confirming takes the card away and hands an
 * approve request to exchange, whose outcome goes on to showOutcome. Cancelling takes the card
 * away and leaves a system message, without a request.
 */
import { apiClient } from "../../shell/api.ts";
import { byId, el } from "../../shell/element.ts";
import { translate, translateKey } from "../../shell/i18n.ts";
import { icon } from "../../shell/icon-element.ts";
import { disableDuring } from "../../shell/overlays/page-dialog.ts";
import { type Outcome, showOutcome } from "./executed-actions.ts";
import { appendBlock, appendCopilotMessage } from "./messages.ts";
import { exchange } from "./one-request.ts";
import { copilotReplyText, type Reply } from "./replies.ts";

/** A run that waits for the user's yes. */
export interface PlanQuestion extends Reply {
  runId: string;
  /** In English; the reply has it in the user's language. */
  confirmMessage?: string;
  requiredApprovals?: ApprovalItem[];
  /**
   * Sent back as they came when the user confirms; their number also serves as the count on the
   * button when affectedCount is missing.
   */
  approvalStepIds?: string[];
  affectedCount?: number;
}

interface ApprovalItem {
  riskLevel?: string;
  description?: string;
  tool?: string;
  affectedNames?: string[];
}

interface Simulation {
  feasible?: boolean;
  /** What keeps the plan from running. */
  compileErrors?: string[];
  totalSteps?: number;
  simulation?: unknown[];
  criticalSteps?: number;
  estimatedTools?: string[];
  compileWarnings?: string[];
}

/**
 * Affected names beyond this many are given as a number only.
 */
const MAX_NAMES = 5;

/** Shows what a run would do. Nothing of it happens before the user confirms. */
export function showConfirmPlan(question: PlanQuestion, fetchModels: () => Promise<void>): void {
  const { runId, confirmMessage, requiredApprovals = [], approvalStepIds = [], affectedCount } = question;
  // A reply key wins because its text comes in the user's language. The fallback below steps in
  // only when confirmMessage is undefined or null, so an empty message stays empty.
  const ownWords = question.replyKey ? copilotReplyText(question) : confirmMessage;
  const message = ownWords ?? translate("copilot.needsConfirmationFallback");
  const preview = el("button", { type: "button", className: "btn btn-small" }, translate("copilot.simulateBtn"));
  const result = el("div", { className: "simulation", role: "status" });
  // An affectedCount of 0 is kept, since ?? passes over only null and undefined. Without it, three
  // step ids give 3, and no step ids give 1 rather than 0.
  const count = affectedCount ?? (approvalStepIds.length || 1);
  const confirm = el(
    "button",
    { type: "button", className: "btn btn-danger" },
    translate("copilot.confirmActionCount", count),
  );
  const cancel = el("button", { type: "button", className: "btn" }, translate("common.cancel"));
  const heading = el("p", { className: "hint" }, translate("copilot.confirmPlanHeading"));
  const card = appendBlock(
    "confirm",
    el("p", { className: "question" }, icon("triangle-alert"), message),
    ...(requiredApprovals.length > 0 ? [heading, el("ul", {}, ...requiredApprovals.map(approvalItem))] : []),
    preview,
    result,
    el("div", { className: "actions" }, cancel, confirm),
  );

  // simulate handles its own failures, so the card is scrolled into view after a failed preview
  // too.
  preview.addEventListener("click", () => {
    void disableDuring(preview, () => simulate(runId, result), translate("copilot.simulating")).then(() => {
      card.scrollIntoView({ block: "end" }); // the buttons below have made room for the result
    });
  });
  // Both answers call this first: the buttons are gone before a request starts, so one card can't
  // send two answers.
  const endQuestion = () => {
    card.remove();
    byId("copilot-input")?.focus(); // it would be lost with the button
  };
  confirm.addEventListener("click", () => {
    endQuestion();
    void exchange({
      ask: (signal) => apiClient.post<Outcome>(`${runPath(runId)}/approve`, { stepIds: approvalStepIds }, { signal }),
      use: (outcome) => showOutcome(outcome, runId, fetchModels),
      failureText: (reason) => translate("copilot.executionFailedPrefix", reason),
    });
  });
  cancel.addEventListener("click", () => {
    endQuestion();
    appendCopilotMessage("system", translate("copilot.operationCancelled"));
  });
}

/**
 * The try covers building the result as well as the request, so an answer of an unexpected shape
 * also ends as the failure line. Each call replaces what an earlier preview left.
 */
async function simulate(runId: string, result: HTMLElement): Promise<void> {
  try {
    result.replaceChildren(...simulationResult(await apiClient.post<Simulation>(`${runPath(runId)}/simulate`, {})));
  } catch {
    result.replaceChildren(el("p", { className: "tone-danger" }, translate("copilot.simulateFailed")));
  }
}

/**
 * A missing risk level is shown as L3. The description falls back to the tool's name, and without
 * affected names their paragraph isn't built.
 */
function approvalItem({ riskLevel = "L3", description, tool, affectedNames = [] }: ApprovalItem): HTMLElement {
  // The level is part of a text key and of the data-risk attribute, so "l2" and "L2" have to come
  // out the same.
  const level = riskLevel.toUpperCase();
  const names = affectedNames.slice(0, MAX_NAMES).join(", ");
  // Seven names show five and leave 2 for the suffix; five leave 0 and three leave -2, and neither
  // gets a suffix.
  const left = affectedNames.length - MAX_NAMES;
  const more = left > 0 ? ` ${translate("copilot.confirmMoreAssets", left)}` : "";
  return el(
    "li",
    {},
    el("span", { className: "risk-badge", "data-risk": level, title: translateKey(`copilot.risk.${level}`) }, level),
    el(
      "div",
      {},
      el("p", {}, description || tool),
      el("code", {}, tool),
      names && el("p", { className: "affected" }, `${translate("copilot.confirmAffectsLabel")} ${names}${more}`),
    ),
  );
}

/**
 * Only an explicit false blocks: an answer that leaves feasible out is summed up like a feasible
 * one. A blocked plan shows its joined errors and nothing else.
 */
function simulationResult(answer: Simulation): HTMLElement[] {
  const { feasible, compileErrors = [], simulation, criticalSteps = 0 } = answer;
  const { estimatedTools = [], compileWarnings = [] } = answer;
  const reason = compileErrors.join("; ");
  if (feasible === false) return [el("p", { className: "tone-danger" }, translate("copilot.simulateBlocked", reason))];
  // A total of 0 from the server stands; only a missing one is replaced by the length of the
  // simulation list, and then by 0.
  const totalSteps = answer.totalSteps ?? simulation?.length ?? 0;
  return [
    el("p", {}, translate("copilot.simulateSummary", totalSteps, criticalSteps)),
    ...(estimatedTools.length > 0 ? [el("p", {}, translate("copilot.simulateTools", estimatedTools.join(", ")))] : []),
    ...compileWarnings.map((warning) => el("p", { className: "tone-warn" }, warning)),
  ];
}

/**
 * Encoding keeps an id with a slash or question mark within one path segment.
 */
function runPath(runId: string): string {
  return `/api/workflow/runs/${encodeURIComponent(runId)}`;
}
