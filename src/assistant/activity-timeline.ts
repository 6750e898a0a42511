import { apiClient } from "../shell/api.ts";
import { type AppContext, standBy } from "../shell/app-context.ts";
import { formatDateTime } from "../shell/date-texts.ts";
import { errorMessage } from "../shell/display-values.ts";
import { byId, el } from "../shell/element.ts";
import { onLanguageChanged, type TextKey, translate } from "../shell/i18n.ts";
import { icon } from "../shell/icon-element.ts";
import { createLateAnswerGuard } from "../shell/late-answers.ts";
import { releaseFocus, trapFocus } from "../shell/overlays/a11y.ts";
import { closeByEscape } from "../shell/overlays/escape-key.ts";

interface AgentEventRow {
  type: string;
  created_at: string;
  payload_json?: string | null;
  subject_uri?: string | null;
  causation_id?: string | null;
}

interface EventType {
  icon: string;
  label?: TextKey;
  tone: string;
}

const ASSET_LINK = "asset://vault/";
const MAX_ROWS = 80;
const BURST_MS = 300;
const FOLLOWED_TO_PX = 120;

const timelineEventTypes: Readonly<Record<string, EventType>> = {
  "model.updated": { icon: "pencil", label: "activityTimeline.type.modelUpdated", tone: "info" },
  "model.created": { icon: "plus", label: "activityTimeline.type.modelCreated", tone: "ok" },
  "model.deleted": { icon: "trash", label: "activityTimeline.type.modelDeleted", tone: "danger" },
  "agent.suggestion": { icon: "lightbulb", label: "activityTimeline.type.agentSuggestion", tone: "warn" },
  "agent.suggestion.resolved": { icon: "check", label: "activityTimeline.type.suggestionResolved", tone: "ok" },
  "agent.suggestion.dismissed": { icon: "x", label: "activityTimeline.type.suggestionDismissed", tone: "quiet" },
  "workflow.started": { icon: "zap", label: "activityTimeline.type.workflowStarted", tone: "info" },
  "workflow.completed": { icon: "zap", label: "activityTimeline.type.workflowCompleted", tone: "ok" },
  "workflow.step_done": { icon: "play", label: "activityTimeline.type.stepDone", tone: "info" },
  "workflow.step_failed": { icon: "x", label: "activityTimeline.type.stepFailed", tone: "danger" },
};

type Given = Pick<AppContext, "openDetail" | "switchView">;
let app: Given = standBy;
let nextLoad: ReturnType<typeof setTimeout> | undefined;
const answers = createLateAnswerGuard();

/** Binds the view that lists what happened lately to assets, and what the assistant did. */
export function initActivityTimeline(given: Given): void {
  app = given;
  const panel = byId("activity-timeline-panel");
  const close = () => app.switchView("library"); // what lies below has been put aside for this view
  byId("at-close-btn")?.addEventListener("click", close);
  byId("at-refresh-btn")?.addEventListener("click", () => void loadActivityTimeline());
  byId("at-filter")?.addEventListener("change", () => void loadActivityTimeline());
  closeByEscape(panel, close);
  for (const event of ["sse:model", "sse:agent", "sse:workflow"]) document.addEventListener(event, followSoon);
  onLanguageChanged(() => {
    if (isShown()) void loadActivityTimeline();
  });
}

export function showActivityTimeline(): void {
  const panel = byId("activity-timeline-panel");
  panel?.classList.remove("hidden");
  trapFocus(panel);
  void loadActivityTimeline();
}

export function hideActivityTimeline(): void {
  const panel = byId("activity-timeline-panel");
  panel?.classList.add("hidden");
  releaseFocus(panel);
}

/** A burst of events costs one request, and none while nobody looks, or while older rows are being read. */
function followSoon(): void {
  clearTimeout(nextLoad);
  nextLoad = setTimeout(() => {
    const isReadingOn = (byId("at-body")?.scrollTop ?? 0) > FOLLOWED_TO_PX; // the newest rows are at the top
    if (isShown() && !isReadingOn) void loadActivityTimeline();
  }, BURST_MS);
}

async function loadActivityTimeline(): Promise<void> {
  const body = byId("at-body");
  if (!body) return;
  const query = new URLSearchParams({ limit: String(MAX_ROWS) });
  const family = byId<HTMLSelectElement>("at-filter")?.value;
  if (family) query.set("type", family);
  answers.forget();
  const counts = answers.ask();
  try {
    const answer = await apiClient.get<AgentEventRow[] | { events?: AgentEventRow[] }>(`/api/agent/events?${query}`);
    if (!counts()) return;
    const events = (Array.isArray(answer) ? answer : answer?.events) ?? [];
    const none = el("p", { className: "hint" }, translate("activityTimeline.noActivity"));
    body.replaceChildren(...(events.length > 0 ? events.map(timelineItem) : [none]));
  } catch (error) {
    if (!counts()) return;
    const text = `${translate("activityTimeline.loadFailedPrefix")}${errorMessage(error)}`;
    body.replaceChildren(el("p", { className: "tone-danger" }, text));
  }
}

function timelineItem({ type, created_at, payload_json, subject_uri, causation_id }: AgentEventRow): HTMLElement {
  const known = Object.hasOwn(timelineEventTypes, type) ? timelineEventTypes[type] : undefined;
  const { icon: iconName, label, tone } = known ?? { icon: "circle", tone: "quiet" };
  const { id, name } = readPayload(payload_json);
  const assetId = subject_uri ? subject_uri.replace(ASSET_LINK, "") : id;
  const content = [
    el("span", { className: `what tone-${tone}` }, icon(iconName), label ? translate(label) : type),
    el("span", { className: "cut", title: name }, name),
    causation_id && el("span", { title: `causation: ${causation_id}` }, icon("link", 14)),
    el("time", { className: "hint num" }, formatDateTime(created_at)),
  ];
  if (!assetId) return el("div", { className: "timeline-row" }, ...content);
  const open = () => void app.openDetail(assetId);
  return el("button", { type: "button", className: "timeline-row", onclick: open }, ...content);
}

function readPayload(json: string | null | undefined): { id?: string; name?: string } {
  try {
    const { id, name } = JSON.parse(json ?? "{}") ?? {};
    return { id: id && String(id), name: name && String(name) };
  } catch {
    return {};
  }
}

function isShown(): boolean {
  return byId("activity-timeline-panel")?.classList.contains("hidden") === false;
}
