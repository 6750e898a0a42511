import { apiClient } from "../api.ts";
import { byId, el } from "../element.ts";
import { translate } from "../i18n.ts";
import { icon } from "../icon-element.ts";
import { closePopup, openPopup } from "../overlays/popup.ts";
import { type ActivityEntry, libraryStore } from "../store.ts";
import { type ServerEvent, subscribeEventStatus, subscribeEvents } from "./sse-bus.ts";

const SHOWN_ROWS = 20;
const MINUTE_MS = 60_000;
/** How the ids of their rows begin. */
const JOB_ROW = "job-";

const STATUS_ICONS: Record<ActivityEntry["status"], string> = {
  running: "loader-circle",
  error: "circle-x",
  done: "circle-check",
};

/** The row of each job that was announced, by the job's id. */
const jobActivityIds = new Map<string, string>();

/** The header's list of what the program is doing in the background. */
export function initActivityCenter(): void {
  const button = byId("activity-btn");
  const dropdown = byId("activity-dropdown");
  if (!button || !dropdown) return;

  const showExpanded = () => button.setAttribute("aria-expanded", String(!dropdown.hidden));
  button.addEventListener("click", (event) => {
    event.stopPropagation();
    if (!dropdown.hidden) return closePopup(dropdown);
    renderActivityList();
    openPopup(dropdown, { opener: button, onClose: showExpanded });
    showExpanded();
  });
  libraryStore.on("activity:changed", renderActivityList);
  subscribeEvents(followJob);
  subscribeEventStatus((status) => {
    if (status === "connected") void catchUpOnJobs();
  });
  renderActivityList();
}

function renderActivityList(): void {
  const list = byId("activity-list");
  if (!list) return;
  const entries = libraryStore.agentActivities;
  const runningCount = entries.filter((entry) => entry.status === "running").length;
  const badge = byId("activity-badge");
  if (badge) {
    badge.textContent = String(runningCount);
    badge.hidden = runningCount === 0;
  }
  const rows = entries.slice(0, SHOWN_ROWS).map(activityRow);
  list.replaceChildren(...(rows.length > 0 ? rows : [el("p", {}, translate("activityCenter.empty"))]));
}

export function relativeActivityTime(startedAt: number): string {
  const minutes = Math.floor((Date.now() - startedAt) / MINUTE_MS);
  if (minutes < 1) return translate("activityCenter.justNow");
  if (minutes < 60) return translate("activityCenter.minutesAgo", minutes);
  return translate("activityCenter.hoursAgo", Math.floor(minutes / 60));
}

function followJob({ type, payload }: ServerEvent): void {
  const { jobId } = payload;
  if (jobId === undefined || jobId === null) return;
  if (type === "job.enqueued") addJob(String(jobId), String(payload.type || "?"));
  const id = jobActivityIds.get(String(jobId));
  const end = id && endOfJob(type, payload.error);
  if (end) libraryStore.updateActivity(id, end);
}

/** Some may have ended while the page didn't hear it, as when the computer slept. */
async function catchUpOnJobs(): Promise<void> {
  const running = libraryStore.agentActivities.filter(({ type, status }) => type === "job" && status === "running");
  for (const { id } of running) {
    const path = `/api/tasks/${encodeURIComponent(id.slice(JOB_ROW.length))}`;
    const job = await apiClient.get<{ status: string; error: string | null }>(path).catch(() => null);
    const end = job && endOfJob(`job.${job.status}`, job.error);
    if (end) libraryStore.updateActivity(id, end);
  }
}

function addJob(jobId: string, jobType: string): void {
  const id = JOB_ROW + jobId;
  jobActivityIds.set(jobId, id);
  libraryStore.addActivity({
    id,
    type: "job",
    label: translate("activityCenter.jobLabel", jobType),
    status: "running",
    startedAt: Date.now(),
  });
}

function endOfJob(eventType: string, error: unknown): Partial<ActivityEntry> | null {
  const detail = error ? String(error) : undefined;
  if (eventType === "job.failed") return { status: "error", detail };
  if (eventType === "job.completed") return detail ? { status: "error", detail } : { status: "done" };
  return eventType === "job.done" || eventType === "job.cancelled" ? { status: "done" } : null;
}

function activityRow({ status, label, detail, startedAt }: ActivityEntry): HTMLElement {
  const statusIcon = icon(STATUS_ICONS[status] ?? STATUS_ICONS.done);
  statusIcon.classList.toggle("spin", status === "running");
  return el(
    "div",
    { className: `act ${status}` },
    statusIcon,
    el(
      "div",
      { className: "cut" },
      el("p", { className: "cut", title: label }, label),
      detail && el("p", { className: "cut hint", title: detail }, detail),
    ),
    el("time", {}, relativeActivityTime(startedAt)),
  );
}
