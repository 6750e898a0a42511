/*
 * Asks for the two export options in a dialog that is built once and then reused, and hands the
 * outcome to the one promise that waits for it. Each call closes the dialog, resets both fields,
 * and only then puts its own resolver into the shared `answer`, which the continue button and the
 * close handler call.
 */
import { byId } from "../../shell/element.ts";
import { createPageDialog } from "../../shell/overlays/page-dialog.ts";
import type { ExportOptions } from "./export-request.ts";

type Answer = (options: ExportOptions | null) => void;

let dialog: ReturnType<typeof createPageDialog> | undefined;
let answer: Answer = () => {};

/** Asks what to do when the name is taken, and whether the metadata goes along; null when that is cancelled. */
export function openExportOptions(): Promise<ExportOptions | null> {
  const overlay = byId("export-options-overlay");
  const policy = byId<HTMLSelectElement>("export-conflict-select");
  const manifest = byId<HTMLInputElement>("export-manifest-input");
  // Without these elements nothing is asked, and the export goes on with the values that the
  // dialog would start from.
  if (!overlay || !policy || !manifest) {
    return Promise.resolve({ conflictPolicy: "rename", includeMetadataManifest: true });
  }
  dialog ??= createOptionsDialog(overlay, policy, manifest);
  dialog.close(); // whoever waits for an answer still gets none
  policy.value = "rename";
  manifest.checked = true;
  dialog.open(policy);
  return new Promise((resolve) => {
    answer = resolve;
  });
}

function createOptionsDialog(overlay: HTMLElement, policy: HTMLSelectElement, manifest: HTMLInputElement) {
  const created = createPageDialog(overlay, { onClose: () => answer(null) });
  byId("export-options-cancel")?.addEventListener("click", created.close);
  byId("export-options-continue")?.addEventListener("click", () => {
    // The choice must go out before the dialog closes: a promise settles once, so a null that
    // closing sends afterwards changes nothing.
    answer({
      conflictPolicy: policy.value as ExportOptions["conflictPolicy"],
      includeMetadataManifest: manifest.checked,
    });
    created.close();
  });
  return created;
}
