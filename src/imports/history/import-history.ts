import { apiClient } from "../../shell/api.ts";
import { formatDateTime } from "../../shell/date-texts.ts";
import { byId, el, setHidden } from "../../shell/element.ts";
import { failureReason } from "../../shell/failure-reason.ts";
import { translate } from "../../shell/i18n.ts";
import { createLateAnswerGuard } from "../../shell/late-answers.ts";
import { createPageDialog } from "../../shell/overlays/page-dialog.ts";
import { runDetail } from "./run-detail.ts";
import {
  entrypointLabel,
  type ImportRun,
  type ListedRun,
  progressLabel,
  statusClass,
  statusLabel,
} from "./run-texts.ts";

const LISTED_RUNS = 50;

/** The run that is looked at; null while the list is shown. */
let openRun: ImportRun | null = null;
let dialog: ReturnType<typeof createPageDialog> | null = null;
const answers = createLateAnswerGuard();

export function initImportHistory(): void {
  const overlay = byId("import-history-overlay");
  if (!overlay) return;
  dialog = createPageDialog(overlay, {
    onClose() {
      openRun = null;
      answers.forget();
      byId("add-btn")?.focus();
    },
  });
  byId("import-history-close-btn")?.addEventListener("click", closeImportHistory);
  byId("import-history-list")?.addEventListener("click", ({ target }) => {
    const button = (target as Element).closest<HTMLElement>("[data-run-id]");
    if (button) void openImportRunDetail(button.dataset.runId!);
  });
}

/** The imports of the last time, and what became of them. */
export async function openImportHistory(): Promise<void> {
  dialog?.open();
  await loadImportHistory();
}

export function closeImportHistory(): void {
  dialog?.close();
}

export function getOpenRun(): ImportRun | null {
  return openRun;
}

export async function loadImportHistory(): Promise<void> {
  openRun = null;
  showOnly("import-history-list");
  const list = byId("import-history-list");
  list?.replaceChildren(notice(translate("importMenu.historyLoading")));
  answers.forget();
  const isCurrent = answers.ask();
  let rows: HTMLElement[];
  try {
    const { runs = [] } = await apiClient.get<{ runs?: ListedRun[] }>(`/api/import-runs?limit=${LISTED_RUNS}`);
    rows = runs.length > 0 ? runs.map(historyRow) : [notice(translate("importMenu.historyEmpty"))];
  } catch (error) {
    rows = [failure(translate("importMenu.historyFailed", failureReason(error)))];
  }
  if (isCurrent()) list?.replaceChildren(...rows);
}

export async function openImportRunDetail(runId: string): Promise<void> {
  showOnly("import-run-detail");
  const detail = byId("import-run-detail");
  detail?.replaceChildren(notice(translate("importReceipt.loading")));
  answers.forget();
  const isCurrent = answers.ask();
  try {
    const run = await apiClient.get<ImportRun>(`/api/import-runs/${encodeURIComponent(runId)}`);
    if (!isCurrent()) return;
    openRun = run;
    detail?.replaceChildren(...runDetail(run));
    detail?.querySelector<HTMLElement>('[data-action="back"]')?.focus();
  } catch (error) {
    if (isCurrent()) detail?.replaceChildren(failure(translate("importReceipt.loadFailed", failureReason(error))));
  }
}

function historyRow(run: ListedRun): HTMLElement {
  return el(
    "div",
    { className: "file-row" },
    el("span", { className: statusClass(run) }, statusLabel(run)),
    el(
      "div",
      { className: "cut" },
      el("p", { className: "cut" }, entrypointLabel(run)),
      el("p", { className: "hint num" }, run.createdAt ? formatDateTime(run.createdAt) : ""),
    ),
    el("span", { className: "meta num" }, progressLabel(run)),
    el(
      "button",
      { type: "button", className: "btn btn-small", "data-run-id": run.runId },
      translate("importReceipt.view"),
    ),
  );
}

function showOnly(id: string): void {
  for (const part of ["import-history-list", "import-run-detail"]) setHidden(part, part !== id);
}

function notice(text: string): HTMLElement {
  return el("p", { className: "hint" }, text);
}

function failure(text: string): HTMLElement {
  return el("p", { className: "tone-danger", role: "alert" }, text);
}
