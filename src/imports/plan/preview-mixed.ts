import { translate } from "../../shell/i18n.ts";
import { isProductPackFile } from "../chosen-files.ts";
import { dialogState } from "../dialog/dialog-state.ts";
import { showAccompanyingFiles, showFolderSources } from "../dialog/folder-pane.ts";
import { holdTickets } from "../dialog/held-tickets.ts";
import { classifyFolders, type FolderSource } from "../folder-sources.ts";
import { productPackImportLimit } from "../productpack-import.ts";
import { runMixedImport } from "../runs/mixed-run.ts";
import { duplicatesAmongFiles, duplicatesAmongUnits } from "./duplicate-candidates.ts";
import { reviewChosenFolders } from "./folder-review.ts";
import { aggregateImportPreflights } from "./import-plan-view.ts";
import { showImportPreflight } from "./plan-page.ts";
import { failedSource, previewFolder, previewInTurn, previewSingleFile, ticketsOf } from "./source-previews.ts";

/** Shows what importing files and the folders of the folder pane as one task would do. */
export function previewMixedImport(): Promise<void> {
  const files = dialogState.mixedFiles;
  return reviewChosenFolders(translate("importPreflight.preparing"), async (folders, isCurrent) => {
    const summary = await classifyFolders(folders);
    if (!isCurrent()) return;
    showFolderSources(summary); // dropped folders were never typed, so nothing has recognised them yet
    const selectionId = crypto.randomUUID();
    const steps = [
      ...summary.sources.map((source) => () => previewPlainFolder(source, selectionId)),
      ...files.map((file) => () => previewMixedFile(file)),
    ];
    const previews = await previewInTurn(steps, isCurrent);
    if (!previews) return;
    holdTickets(ticketsOf(previews));
    const view = aggregateImportPreflights(
      previews.map(({ preflight }) => preflight),
      dialogState.target,
    );
    const units = previews.flatMap((preview) => preview.units ?? []);
    showImportPreflight(view, {
      mode: "folder",
      confirm: runMixedImport,
      packages: units,
      duplicates: [...duplicatesAmongUnits(units), ...duplicatesAmongFiles(previews, files)],
      warnings: previews.flatMap(({ warnings }) => warnings ?? []),
      failures: previews.flatMap(({ failure }) => failure ?? []),
    });
    showAccompanyingFiles();
  });
}

async function previewPlainFolder(source: FolderSource, selectionId: string) {
  if (source.kind !== "eagle-library") return previewFolder(source, { selectionId });
  const refusal = translate("importUi.mixedEagleSeparate");
  return { ...failedSource(refusal), failure: refusal };
}

async function previewMixedFile(file: File) {
  const isTooLarge = isProductPackFile(file) && file.size > productPackImportLimit;
  return isTooLarge ? failedSource(file.name) : previewSingleFile(file);
}
