import { translate } from "../../shell/i18n.ts";
import { showToast } from "../../shell/toast.ts";
import { dialogState } from "../dialog/dialog-state.ts";
import { isIncrementalMode, showEagleNotice, showFolderDetection, showFolderProgress } from "../dialog/folder-pane.ts";
import { classifyFolders, type FolderSourceSummary } from "../folder-sources.ts";
import { runFolderImport } from "../runs/folder-run.ts";
import { duplicatesAmongUnits } from "./duplicate-candidates.ts";
import { reviewChosenFolders } from "./folder-review.ts";
import { aggregateImportPreflights, type PlanTarget } from "./import-plan-view.ts";
import { showImportPreflight } from "./plan-page.ts";
import { previewFolder, previewInTurn, type SourcePreview } from "./source-previews.ts";

/** Shows what importing the folders of the folder pane would do. */
export function previewFolderImport(): Promise<void> {
  return reviewChosenFolders(translate("importDetection.checking"), async (folders, isCurrent) => {
    const summary = await classifyFolders(folders);
    if (!isCurrent()) return;
    showEagleNotice(summary);
    if (refuseEagleMixture(summary)) return;
    const options = { ...folderOptions(), selectionId: crypto.randomUUID() };
    const steps = summary.sources.map((source) => () => previewFolder(source, options));
    const previews = await previewInTurn(steps, isCurrent);
    if (!previews) return;
    showFolderPlan(summary, previews);
    showFolderProgress("");
  });
}

function folderOptions() {
  const { grouping, duplicateDecisions, retryOfRunId } = dialogState;
  const mode = isIncrementalMode() ? "incremental" : "full";
  return { mode, groupingStrategy: grouping, duplicateDecisions, ...(retryOfRunId && { retryOfRunId }) };
}

/** An Eagle library is imported by its own way, and so alone. */
function refuseEagleMixture({ kind, eagleLibraries }: FolderSourceSummary): boolean {
  const refusal =
    dialogState.expectedSource === "eagle" && kind !== "eagle-library"
      ? { state: "invalid", text: translate("eagleMigration.expectedLibrary") }
      : eagleLibraries > 0 && kind !== "eagle-library"
        ? { state: "mixed", text: translate("importUi.mixedEagleSeparate") }
        : null;
  if (!refusal) return false;
  showFolderDetection(refusal.state, refusal.text);
  showFolderProgress(refusal.text);
  showToast(refusal.text, "error");
  return true;
}

function showFolderPlan({ kind, sources }: FolderSourceSummary, previews: readonly SourcePreview[]): void {
  const units = previews.flatMap((preview) => preview.units ?? []);
  const view = aggregateImportPreflights(
    previews.map(({ preflight }) => preflight),
    dialogState.target ?? namedTarget(previews),
  );
  showImportPreflight(view, {
    mode: "folder",
    confirm: runFolderImport,
    previewAgain: previewFolderImport,
    sourceKind: kind,
    grouping: sources.length === 1 && kind !== "eagle-library" ? previews[0]?.grouping : undefined,
    packages: units,
    duplicates: duplicatesAmongUnits(units),
    failures: previews.flatMap(({ failure }) => failure ?? []),
  });
}

/** Without a target, each folder goes into a project of its own name. */
function namedTarget(previews: readonly SourcePreview[]): PlanTarget | null {
  const names = new Set(previews.flatMap(({ target }) => target?.name || []));
  return names.size > 0 ? { name: [...names].join(" · ") } : null;
}
