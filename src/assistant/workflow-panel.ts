/*
 * Turns the workflow events of the server into floating cards, one for each run.
 * handleWorkflowEvent finds the card by run id and passes the event on to its functions: a start
 * makes the card, step events update rows, a pause asks for approval, and completion finishes it.
 * The map of cards holds those still going on; a card that finishes or is closed leaves it, and
 * later events for that run then find nothing. The functions of a card share its elements, rows
 * and waiting questions through their closure.
 */
import { apiClient } from "../shell/api.ts";
import { el } from "../shell/element.ts";
import type { ServerEvent } from "../shell/events/sse-bus.ts";
import { type TextKey, translate } from "../shell/i18n.ts";
import { icon } from "../shell/icon-element.ts";

type RunCard = ReturnType<typeof createWorkflowCard>;

/** What the events say about a step or a run; each names only what it is about. */
interface Payload {
  runId?: string;
  stepId?: string;
  totalSteps?: number;
  description?: string;
  tool?: string;
  error?: string;
  attempt?: number;
  maxTries?: number;
  status?: string;
}

/**
 * Keyed by the status given to updateStep; one that isn't listed gets a circle.
 */
const STEP_ICONS: Readonly<Record<string, string>> = {
  running: "loader-circle",
  done: "check",
  failed: "x",
  paused: "pause",
  retrying: "rotate-ccw",
  compensated: "undo-2",
};
/**
 * A final status that isn't listed is shown as the server wrote it.
 */
const FINAL_TEXTS: Readonly<Record<string, TextKey>> = {
  done: "workflowPanel.status.done",
  failed: "workflowPanel.status.failed",
  partial: "workflowPanel.status.partial",
  cancelled: "workflowPanel.status.cancelled",
};
/**
 * The empty tone of "done" is a value of its own; only a status missing here, such as "cancelled",
 * falls back to "plain".
 */
const BADGE_TONES: Readonly<Record<string, string>> = { done: "", failed: "error", partial: "review" };
const DONE_SHOWN_FOR_MS = 20_000;
const ENDED_SHOWN_FOR_MS = 60_000;
const FADE_MS = 600;

/** The cards of the runs that go on, by their ids. */
const cards = new Map<string, RunCard>();

/** Shows a card for each run of the assistant: how far it is, and what it waits for. */
export function initWorkflowPanel(): void {
  document.addEventListener("sse:workflow", (event) => handleWorkflowEvent((event as CustomEvent<ServerEvent>).detail));
}

function handleWorkflowEvent({ type, payload }: ServerEvent): void {
  const { runId, stepId = "", totalSteps = 0, status = "", ...about }: Payload = payload;
  if (!runId) return;
  if (type === "workflow.started") {
    // A second start for the same run puts a fresh card in place of the old one at once, without
    // the fade.
    cards.get(runId)?.root.remove();
    cards.set(runId, createWorkflowCard(runId, totalSteps));
    return;
  }
  const card = cards.get(runId);
  if (!card) return; // it was closed, or the page came later than the run
  const { description, tool, error = "", attempt = 0, maxTries = 0 } = about;
  if (type === "workflow.step_started") card.updateStep(stepId, "running", description || tool);
  if (type === "workflow.step_done") card.updateStep(stepId, "done");
  if (type === "workflow.step_failed") card.updateStep(stepId, "failed", error);
  if (type === "workflow.step_retrying") {
    card.updateStep(stepId, "retrying", translate("workflowPanel.retryingNote", attempt, maxTries, error));
  }
  if (type === "workflow.step_compensated") {
    card.updateStep(stepId, "compensated", translate("workflowPanel.compensatedNote"));
  }
  if (type === "workflow.paused_for_approval") {
    // The row keeps the plain description, while the question falls back to the step's id so that
    // it always names something.
    card.updateStep(stepId, "paused", description);
    card.askApproval(stepId, description || stepId);
  }
  if (type === "workflow.completed") card.finish(status);
}

/**
 * Its functions compare the map's entry with their own root before they end or ask anything,
 * because a newer card may stand under the same run id, or none at all.
 */
function createWorkflowCard(runId: string, totalSteps: number) {
  const path = `/api/workflow/runs/${encodeURIComponent(runId)}`;
  const title = el("h2", { className: "title" }, translate("workflowPanel.runningTitle"));
  const badge = el("span", { className: "state plain" }, translate("workflowPanel.inProgressBadge"));
  const closeTitle = translate("workflowPanel.closeTitle");
  // Closing takes away only the card; no request is sent and the run isn't stopped.
  const close = el("button", { type: "button", className: "icon-btn", title: closeTitle, onclick: remove }, icon("x"));
  const steps = el("ul", { className: "scroll" });
  const progress = el("p", { className: "hint num" }, translate("workflowPanel.totalStepsLabel", totalSteps));
  const foot = el("div", {}, progress);
  const head = el("div", { className: "panel-title" }, title, badge, close);
  const about = { className: "workflow-card float-panel", role: "status", "data-run-id": runId };
  const root = el("div", about, head, steps, foot);
  const rows = new Map<string, ReturnType<typeof createStepRow>>();
  /** What the steps that wait for a yes would do. There is room for one question; the others follow it. */
  const waiting = new Map<string, string>();
  document.body.append(root);
  return { root, updateStep, askApproval, finish };

  // The first event about a step makes its row, so rows stand in the order in which steps were
  // first heard of.
  function updateStep(stepId: string, status: string, note?: string): void {
    const row = rows.get(stepId) ?? createStepRow(stepId);
    if (!rows.has(stepId)) steps.append(row.root);
    rows.set(stepId, row);
    row.show(status, note);
    // Any other status means that the step no longer waits, so no question about it may follow
    // later.
    if (status !== "paused") waiting.delete(stepId);
    // Counted against the steps heard of so far, not the announced total: of five announced steps,
    // two seen and one done give 1 and 2. The line is updated even while a question has taken its
    // place in the foot.
    const done = [...rows.values()].filter(({ root: { dataset } }) => dataset.status === "done").length;
    progress.textContent = translate("workflowPanel.stepsCompleteLabel", done, rows.size);
  }

  // Each call replaces the question shown, and the replaced one stays in the waiting map. If "a"
  // and then "b" pause, "b" is shown; approving it leaves "a" as the first entry, which is asked
  // next.
  function askApproval(stepId: string, description: string): void {
    waiting.set(stepId, description);
    showBadge(translate("workflowPanel.waitingApprovalBadge"), "review");
    const approve = el(
      "button",
      { type: "button", className: "btn btn-small btn-primary" },
      translate("workflowPanel.approveBtn"),
    );
    const ignore = el("button", { type: "button", className: "btn btn-small" }, translate("workflowPanel.ignoreBtn"));
    approve.addEventListener("click", async () => {
      // Has to go before the next question is picked, or this same step could be asked about
      // again.
      waiting.delete(stepId);
      foot.replaceChildren(translate("workflowPanel.continuingMsg"));
      try {
        await apiClient.post(`${path}/approve`, { stepId });
      } catch {
        const message = translate("workflowPanel.approveFailedMsg");
        foot.replaceChildren(el("p", { className: "tone-danger" }, message));
        return;
      }
      // The first entry in order of arrival, as a pair of step id and description, or undefined
      // when nothing waits.
      const [next] = waiting;
      // The run may have ended or its card been closed during the request, and then nothing more
      // is asked.
      if (next && cards.get(runId)?.root === root) askApproval(...next);
    });
    ignore.addEventListener("click", async () => {
      foot.replaceChildren(translate("workflowPanel.cancellingMsg"));
      await apiClient.post(`${path}/cancel`, {}).catch(() => {}); // nothing of it runs without the approval
      finish("cancelled");
    });
    const question = el("p", {}, translate("workflowPanel.approvalNeededMsg", description));
    foot.replaceChildren(question, el("div", { className: "actions" }, ignore, approve));
  }

  function finish(status: string): void {
    // Only the first ending counts. After "ignore" has finished the card, a completed event for
    // the run changes nothing and starts no second timer.
    if (cards.get(runId)?.root !== root) return;
    cards.delete(runId);
    const textKey = FINAL_TEXTS[status];
    showBadge(textKey ? translate(textKey) : status, BADGE_TONES[status] ?? "plain");
    title.textContent = translate(status === "done" ? "workflowPanel.completedTitle" : "workflowPanel.endedTitle");
    // Brings back the progress line in place of a question or message that may still stand there.
    foot.replaceChildren(progress);
    setTimeout(remove, status === "done" ? DONE_SHOWN_FOR_MS : ENDED_SHOWN_FOR_MS);
  }

  function showBadge(text: string, tone: string): void {
    badge.textContent = text;
    badge.className = `state ${tone}`;
  }

  // Called by the close button and by the timer of a finished card. The entry is dropped only if
  // it is still this card's, so that an old timer can't take a newer card out of the map.
  function remove(): void {
    if (cards.get(runId)?.root === root) cards.delete(runId);
    root.classList.add("leaving");
    setTimeout(() => root.remove(), FADE_MS);
  }
}

function createStepRow(stepId: string) {
  const sign = el("span", {});
  const note = el("span", { className: "hint" });
  const root = el("li", { "data-step": stepId }, sign, el("span", {}, stepId), note);
  return { root, show };

  function show(status: string, text?: string): void {
    root.dataset.status = status;
    const drawing = icon(STEP_ICONS[status] ?? "circle", 14);
    drawing.classList.toggle("spin", status === "running");
    sign.replaceChildren(drawing);
    // A status without a text keeps the earlier note, so a finished step still shows the
    // description it started with.
    if (text) note.textContent = text;
  }
}
