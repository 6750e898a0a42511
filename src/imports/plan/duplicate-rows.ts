import { apiClient } from "../../shell/api.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { formatSize } from "../../shell/display-values.ts";
import { el } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { disableDuring } from "../../shell/overlays/page-dialog.ts";
import type { DuplicateDecisions } from "../local-import.ts";
import type { DuplicateCandidate } from "./duplicate-candidates.ts";

export type DuplicateChoice = DuplicateDecisions[string];

export interface ListedDuplicate {
  candidate: DuplicateCandidate;
  choice: DuplicateChoice | null;
}

const CHOICES: readonly {
  choice: DuplicateChoice;
  key: "importPreflight.duplicateUseExisting" | "importPreflight.duplicateKeepBoth";
}[] = [
  { choice: "reuse_existing", key: "importPreflight.duplicateUseExisting" },
  { choice: "keep_both", key: "importPreflight.duplicateKeepBoth" },
];

/** One duplicate, with the asset that it looks like and what can be done about it. */
export function createDuplicateRow(decisionKey: string) {
  let candidate: DuplicateCandidate;
  /** Of the existing asset: the plans of single files don't tell it. */
  let foundName = "";
  const title = el("p", { className: "hint num" });
  const incoming = el("p", { className: "cut" });
  const existing = el("p", { className: "cut hint" });
  const comparison = el("p", { className: "comparison hint", role: "status" });
  const compareButton = el("button", { type: "button", className: "btn btn-quiet btn-small" });
  compareButton.addEventListener("click", () => void disableDuring(compareButton, compare));
  const choices = CHOICES.map(({ choice, key }) => ({
    choice,
    key,
    button: el("button", { type: "button", "data-choice": choice }),
  }));
  const root = el(
    "div",
    { className: "dupe", "data-decision-key": decisionKey },
    el("div", { className: "pair" }, title, incoming, existing),
    compareButton,
    el("span", { className: "segment" }, ...choices.map(({ button }) => button)),
    comparison,
  );
  return { root, show };

  function show(duplicate: ListedDuplicate): void {
    candidate = duplicate.candidate;
    const { existingId, name, path, existingName, fileCount } = candidate;
    title.textContent = `${translate("importPreflight.duplicateTitle")} · ${translate("importReceipt.files", fileCount)}`;
    const file = fileCount === 1 && path ? lastPartOf(path) : name;
    incoming.textContent = translate("importPreflight.duplicateIncoming", file);
    incoming.title = path ? `${incoming.textContent}\n${path}` : incoming.textContent;
    // Such an asset is only planned: another file of the same import will become it, so there is nothing to look at yet.
    const isPlanned = existingId.startsWith("preview-");
    existing.textContent = translate(
      isPlanned ? "importPreflight.duplicateInImport" : "importPreflight.duplicateExisting",
      existingName || foundName || translate("settings.existingEntry"),
    );
    existing.title = existing.textContent;
    if (!isPlanned && !existingName && !foundName) void findName(existingId);
    compareButton.hidden = isPlanned;
    compareButton.textContent = translate("importPreflight.duplicateCompare");
    for (const { choice, key, button } of choices) {
      button.textContent = translate(key);
      markChosen(button, choice === duplicate.choice);
    }
  }

  async function findName(existingId: string): Promise<void> {
    const asset = await readAsset(existingId).catch(() => null); // "Compare" says that it has gone
    if (!asset?.name) return;
    foundName = asset.name;
    existing.textContent = translate("importPreflight.duplicateExisting", foundName);
    existing.title = existing.textContent;
  }

  async function compare(): Promise<void> {
    const { existingId, fileCount, size } = candidate;
    comparison.textContent = translate("importPreflight.duplicateComparing");
    try {
      const asset = await readAsset(existingId);
      comparison.textContent = translate(
        "importPreflight.duplicateCompareResult",
        fileCount,
        formatSize(size),
        asset.files?.length ?? 0,
        formatSize(await sizeNow(asset)),
      );
    } catch {
      comparison.textContent = translate("importPreflight.duplicateCompareFailed");
    }
  }
}

function readAsset(id: string): Promise<Asset> {
  return apiClient.get<Asset>(`/api/models/${encodeURIComponent(id)}`);
}

/** Another program may have saved over its files since the library has counted them. */
async function sizeNow({ id, totalSizeBytes = 0 }: Asset): Promise<number> {
  try {
    const { bytes } = await apiClient.get<{ bytes: number }>(`/api/models/${encodeURIComponent(id)}/size-on-disk`);
    return bytes;
  } catch {
    return totalSizeBytes;
  }
}

export function markChosen(button: HTMLElement, isChosen: boolean): void {
  button.classList.toggle("active", isChosen);
  button.setAttribute("aria-pressed", String(isChosen));
}

/** Two files of one name differ by their ending. */
function lastPartOf(path: string): string {
  return path.split(/[\\/]/).at(-1)!;
}
