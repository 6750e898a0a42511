/*
 * Reports in the chat what a run of the assistant has done. showOutcome writes the reply, adds a
 * line with the number of actions and starts a reload of the library. If the run has an id, that
 * line gets a button that fetches the steps when first unfolded and draws them through runSteps.
 */
import { apiClient } from "../../shell/api.ts";
import { byId, el } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { appendBlock, appendCopilotMessage, keepMessage } from "./messages.ts";
import { copilotReplyText, type Reply } from "./replies.ts";

export interface Outcome extends Reply {
  actionsCount?: number;
  /** How a confirmed run has ended. */
  status?: string;
}

interface WorkflowRun {
  dag?: { steps?: { id: string; tool?: string; description?: string }[] };
  stepStates?: Readonly<Record<string, { status?: string; error?: string }>>;
}

/**
 * A status missing here gets "…", and one missing from TONES a quiet tone; "skipped" has a mark
 * but no tone of its own.
 */
const MARKS: Readonly<Record<string, string>> = { done: "✓", failed: "✗", skipped: "·" };
const TONES: Readonly<Record<string, string>> = { done: "tone-ok", failed: "tone-danger" };
const MAX_ERROR_LENGTH = 200;

/**
 * Says what was done, and has the library read again when that was something. Nobody waits for that: who has read the
 * answer writes on.
 */
export function showOutcome(outcome: Outcome, runId: string | undefined, fetchModels: () => Promise<void>): void {
  const text = copilotReplyText(outcome);
  if (text) appendCopilotMessage("agent", text);
  const { actionsCount = 0, status = "" } = outcome;
  const hasFailed = ["failed", "partial"].includes(status); // then the details say why, even when nothing was done
  // With 0 actions and status "done" it ends here; with 0 actions and "partial" the line still
  // appears and the library is read again.
  if (actionsCount <= 0 && !hasFailed) return;
  appendActionsExecutedLog(actionsCount, runId);
  void fetchModels();
}

/** A line with the number of actions; its link unfolds the steps of the run. */
function appendActionsExecutedLog(count: number, runId?: string): void {
  const text = translate("copilot.actionsExecutedCount", count);
  // Only the text is stored, so after a reload of the page the line comes back without its link.
  keepMessage("log", text);
  if (!runId) {
    appendBlock("log", text);
    return;
  }
  const details = el("div", { className: "run-details", hidden: true });
  const link = el("button", { type: "button", "aria-expanded": "false" }, translate("copilot.viewRunDetails"));
  let isLoaded = false;
  link.addEventListener("click", async () => {
    details.hidden = !details.hidden;
    link.setAttribute("aria-expanded", String(!details.hidden));
    // Folding needs no request, nor does unfolding steps that were loaded before. `isLoaded` is
    // set only after a success, so after a failure the next unfolding tries again.
    if (details.hidden || isLoaded) return;
    details.textContent = "…";
    try {
      const run = await apiClient.get<WorkflowRun>(`/api/workflow/runs/${encodeURIComponent(runId)}`);
      details.replaceChildren(...runSteps(run));
      isLoaded = true;
    } catch {
      details.replaceChildren(el("p", { className: "tone-danger" }, translate("copilot.runDetailsFailed")));
    }
    const list = byId("copilot-messages");
    // Scrolls only if this is the last block; for an older one the jump to the end would carry the
    // user away from the steps just opened.
    if (list?.lastElementChild?.contains(details)) list.scrollTo({ top: list.scrollHeight });
  });
  appendBlock("log", text, " ", link, details);
}

function runSteps({ dag, stepStates = {} }: WorkflowRun): HTMLElement[] {
  const steps = dag?.steps ?? [];
  if (steps.length === 0) return [el("p", { className: "tone-quiet" }, "—")];
  return steps.map(({ id, tool, description }) => {
    // A step without a recorded state is listed too: id "s1" with tool "tag" and no state reads "…
    // tag".
    const { status = "", error } = stepStates[id] ?? {};
    return el(
      "p",
      { className: TONES[status] ?? "tone-quiet" },
      `${MARKS[status] ?? "…"} ${tool || id}`,
      description && el("span", { className: "tone-quiet" }, ` — ${description}`),
      error && el("span", { className: "run-error tone-danger" }, error.slice(0, MAX_ERROR_LENGTH)),
    );
  });
}
