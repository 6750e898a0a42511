import { apiClient } from "../../shell/api.ts";
import { byId, el } from "../../shell/element.ts";
import { subscribeEvents } from "../../shell/events/sse-bus.ts";
import { failureReason } from "../../shell/failure-reason.ts";
import { onLanguageChanged, translate } from "../../shell/i18n.ts";
import { createKeptRows } from "../../shell/lists/kept-rows.ts";
import { disableDuring } from "../../shell/overlays/page-dialog.ts";
import { showToast } from "../../shell/toast.ts";
import { type DockAction, dockRuns, importDockActions, runPercent } from "./dock-rows.ts";
import { entrypointLabel, isFinished, type ListedRun, progressLabel, statusLabel } from "./run-texts.ts";

const LOAD_INTERVAL_MS = 1500;
const RELOAD_DELAY_MS = 80;
const LISTED_RUNS = 20;
const DISMISSED_KEY = "importDock.dismissed";
const MAX_DISMISSED = 30;

let runs: ListedRun[] = [];
let isLoading = false;
let reloadTimer: ReturnType<typeof setTimeout> | undefined;
let shownState: "empty" | "active" | "finished" = "empty";
const showRows = createKeptRows(({ runId }: ListedRun) => runId, createDockRow);

/** Follows the imports that go on, whoever began them, below the library. */
export function initImportProgressDock(): void {
  byId("import-dock-toggle")?.addEventListener("click", () => {
    setDockCollapsed(!byId("import-progress-dock")?.classList.contains("folded"));
  });
  byId("import-dock-list")?.addEventListener("click", ({ target }) => {
    const button = (target as Element).closest<HTMLButtonElement>("button[data-action]");
    const runId = button?.closest<HTMLElement>("[data-run-id]")?.dataset.runId;
    if (button && runId) void act(runId, button.dataset.action as DockAction, button);
  });
  onLanguageChanged(renderImportDock);
  subscribeEvents(({ type }) => {
    if (type.startsWith("import.")) scheduleDockReload();
  });
  void loadDockRuns();
  setInterval(loadDockRuns, LOAD_INTERVAL_MS);
}

function scheduleDockReload(delayMs = RELOAD_DELAY_MS): void {
  clearTimeout(reloadTimer);
  reloadTimer = setTimeout(() => void loadDockRuns(), delayMs);
}

async function loadDockRuns(): Promise<void> {
  if (isLoading) return;
  isLoading = true;
  try {
    const answer = await apiClient.get<{ runs?: ListedRun[] }>(`/api/import-runs?limit=${LISTED_RUNS}`);
    runs = answer.runs ?? [];
    renderImportDock();
  } catch {
    // The next load tries again.
  } finally {
    isLoading = false;
  }
}

function renderImportDock(): void {
  const dock = byId("import-progress-dock");
  if (!dock) return;
  const shown = dockRuns(runs, dismissedRuns());
  const activeCount = shown.filter((run) => !isFinished(run)).length;
  dock.hidden = shown.length === 0;
  const state = shown.length === 0 ? "empty" : activeCount > 0 ? "active" : "finished";
  if (state !== shownState) setDockCollapsed(state !== "active");
  shownState = state;
  const summary = byId("import-dock-summary");
  const summaryText =
    activeCount > 0 ? translate("importDock.activeSummary", activeCount) : translate("importDock.finishedSummary");
  if (summary && summary.textContent !== summaryText) summary.textContent = summaryText; // else it is read out each time
  showRows(byId("import-dock-list"), shown);
}

/** A folded dock shows only its head. */
function setDockCollapsed(isCollapsed: boolean): void {
  byId("import-progress-dock")?.classList.toggle("folded", isCollapsed);
  const toggle = byId("import-dock-toggle");
  if (!toggle) return;
  const key = isCollapsed ? "importDock.expand" : "importDock.collapse";
  toggle.setAttribute("aria-expanded", String(!isCollapsed));
  toggle.dataset.i18nTitle = key;
  toggle.title = translate(key);
  toggle.textContent = isCollapsed ? "+" : "−";
}

function createDockRow(runId: string) {
  const name = el("span", { className: "cut" });
  const status = el("span");
  const fill = el("i");
  const bar = el("div", { className: "bar", role: "progressbar", "aria-valuemin": 0, "aria-valuemax": 100 }, fill);
  const items = el("span");
  const percent = el("span");
  // One button for both, so that it keeps the focus when an import is paused by it.
  const pauseOrResume = el("button", { type: "button", className: "btn btn-quiet btn-small" });
  const cancel = el("button", { type: "button", className: "btn btn-quiet btn-small danger" });
  const dismiss = el("button", { type: "button", className: "btn btn-quiet btn-small" });
  const root = el(
    "div",
    { className: "dock-row num", "data-run-id": runId },
    name,
    status,
    bar,
    items,
    percent,
    el("span", { className: "end" }, pauseOrResume, cancel, dismiss),
  );
  return { root, show };

  function show(run: ListedRun) {
    const done = runPercent(run);
    name.textContent = entrypointLabel(run, translate("importDock.genericImport"));
    status.textContent = dockStatusText(run);
    status.className = run.receipt?.failed ? "tone-danger" : run.receipt?.review ? "tone-warn" : "";
    fill.style.width = `${done}%`;
    bar.classList.toggle("paused", run.status === "paused");
    bar.ariaLabel = translate("importDock.progressLabel");
    bar.ariaValueNow = String(done);
    items.textContent = progressLabel(run);
    percent.textContent = `${done}%`;
    const actions = importDockActions(run);
    offer(
      pauseOrResume,
      actions.find((action) => action === "pause" || action === "resume"),
    );
    offer(
      cancel,
      actions.find((action) => action === "cancel"),
    );
    offer(
      dismiss,
      actions.find((action) => action === "dismiss"),
    );
  }
}

function offer(button: HTMLButtonElement, action: DockAction | undefined): void {
  button.hidden = !action;
  if (!action) return;
  button.dataset.action = action;
  button.textContent = translate(`importDock.${action}`);
}

function dockStatusText(run: ListedRun): string {
  return run.cancelRequested && !isFinished(run) ? translate("importDock.cancelling") : statusLabel(run);
}

async function act(runId: string, action: DockAction, button: HTMLButtonElement): Promise<void> {
  if (action === "dismiss") {
    dismissRun(runId);
    renderImportDock();
    return;
  }
  await disableDuring(button, async () => {
    try {
      await apiClient.post(`/api/import-runs/${encodeURIComponent(runId)}/${action}`);
      await loadDockRuns();
    } catch (error) {
      showToast(translate("importDock.actionFailed", failureReason(error)), "error");
    }
  });
}

// ---------- dismissed runs are forgotten with the browsing session ----------

function dismissedRuns(): string[] {
  try {
    const stored: unknown = JSON.parse(sessionStorage.getItem(DISMISSED_KEY) ?? "[]");
    return Array.isArray(stored) ? stored.map(String) : [];
  } catch {
    return [];
  }
}

function dismissRun(runId: string): void {
  const dismissed = [...new Set([...dismissedRuns(), runId])].slice(-MAX_DISMISSED);
  try {
    sessionStorage.setItem(DISMISSED_KEY, JSON.stringify(dismissed));
  } catch {
    // Without a storage it comes back with the next load.
  }
}
