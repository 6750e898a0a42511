import { apiClient } from "../../shell/api.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { formatSize } from "../../shell/display-values.ts";
import { byId, el } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { disableDuring } from "../../shell/overlays/page-dialog.ts";
import { dialogState } from "../dialog/dialog-state.ts";
import type { DuplicateDecisions } from "../local-import.ts";
import type { DuplicateCandidate } from "./duplicate-candidates.ts";

type Choice = DuplicateDecisions[string];

const CHOICES: readonly {
  choice: Choice;
  key: "importPreflight.duplicateUseExisting" | "importPreflight.duplicateKeepBoth";
}[] = [
  { choice: "reuse_existing", key: "importPreflight.duplicateUseExisting" },
  { choice: "keep_both", key: "importPreflight.duplicateKeepBoth" },
];

/** Lets the user decide about each duplicate, and look at what is there. */
export function bindDuplicates(onChoice: () => Promise<void>): void {
  byId("preflight-duplicates")?.addEventListener("click", ({ target }) => {
    const button = (target as Element).closest("button");
    const row = button?.closest<HTMLElement>(".dupe");
    if (!button || !row) return;
    if (button.dataset.choice) {
      dialogState.duplicateDecisions[row.dataset.decisionKey!] = button.dataset.choice as Choice;
      markChoice(row, button.dataset.choice as Choice);
      void onChoice();
    } else {
      void disableDuring(button, () => compare(row));
    }
  });
}

export function duplicateRow(candidate: DuplicateCandidate): HTMLElement {
  const { decisionKey, existingId, name, path, existingName, fileCount, size, userDecision } = candidate;
  const incoming = translate("importPreflight.duplicateIncoming", fileCount === 1 && path ? lastPartOf(path) : name);
  // Such an asset is only planned: another file of the same import will become it, so there is nothing to look at yet.
  const isPlanned = existingId.startsWith("preview-");
  const existing = translate(
    isPlanned ? "importPreflight.duplicateInImport" : "importPreflight.duplicateExisting",
    existingName || translate("settings.existingEntry"),
  );
  const row = el(
    "div",
    {
      className: "dupe",
      "data-decision-key": decisionKey,
      "data-existing-id": existingId,
      "data-file-count": fileCount,
      "data-size": size,
    },
    el(
      "div",
      { className: "pair" },
      el("p", { className: "hint" }, translate("importPreflight.duplicateTitle")),
      el("p", { className: "cut", title: path ? `${incoming}\n${path}` : incoming }, incoming),
      el("p", { className: "cut hint", title: existing }, existing),
    ),
    !isPlanned &&
      el(
        "button",
        { type: "button", className: "btn btn-quiet btn-small" },
        translate("importPreflight.duplicateCompare"),
      ),
    el(
      "span",
      { className: "segment" },
      ...CHOICES.map(({ choice, key }) => el("button", { type: "button", "data-choice": choice }, translate(key))),
    ),
    el("p", { className: "comparison hint", role: "status" }),
  );
  markChoice(row, dialogState.duplicateDecisions[decisionKey] ?? userDecision);
  return row;
}

/** Two files of one name differ by their ending. */
const lastPartOf = (path: string) => path.split(/[\\/]/).at(-1)!;

/** A new plan brings new rows; the one that the user has just decided about keeps the focus. */
export function keepFocusedChoice(showRows: () => void): void {
  const focused = document.activeElement as HTMLElement | null;
  const decisionKey = focused?.closest<HTMLElement>(".dupe")?.dataset.decisionKey;
  showRows();
  const row = decisionKey && rowOf(decisionKey);
  if (row) row.querySelector<HTMLElement>(`[data-choice="${focused?.dataset.choice}"]`)?.focus();
}

function rowOf(decisionKey: string): HTMLElement | undefined {
  const rows = document.querySelectorAll<HTMLElement>("#preflight-duplicates .dupe");
  return [...rows].find((row) => row.dataset.decisionKey === decisionKey);
}

function markChoice(row: HTMLElement, chosen: Choice | null): void {
  for (const button of row.querySelectorAll<HTMLElement>("[data-choice]")) {
    const isChosen = button.dataset.choice === chosen;
    button.classList.toggle("active", isChosen);
    button.setAttribute("aria-pressed", String(isChosen));
  }
}

async function compare(row: HTMLElement): Promise<void> {
  const result = row.querySelector(".comparison")!;
  result.textContent = translate("importPreflight.duplicateComparing");
  try {
    const { existingId, fileCount, size } = row.dataset;
    const existing = await apiClient.get<Asset>(`/api/models/${encodeURIComponent(existingId!)}`);
    result.textContent = translate(
      "importPreflight.duplicateCompareResult",
      Number(fileCount),
      formatSize(Number(size)),
      existing.files?.length ?? 0,
      formatSize(existing.totalSizeBytes ?? 0),
    );
  } catch {
    result.textContent = translate("importPreflight.duplicateCompareFailed");
  }
}
