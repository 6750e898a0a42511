import type { ExportPreflight } from "../../../common/desktop-records.ts";
import type { DesktopBridge } from "../../shell/desktop-bridge.ts";
import { formatSize } from "../../shell/display-values.ts";
import { translate } from "../../shell/i18n.ts";
import { confirmDialog } from "../../shell/overlays/dialogs.ts";
import { failureReason, showExportFailure } from "./export-progress.ts";
import type { ExportRequest } from "./export-request.ts";

/** Has the desktop look at an export and the user agree to it. Answers the request to start with, or null. */
export async function confirmExport(
  bridge: DesktopBridge,
  capabilityId: string,
  request: ExportRequest,
): Promise<ExportRequest | null> {
  const preflight = await bridge.preflightExportToComputer({ capabilityId, request });
  if (preflight.overwriteNeedsConfirmation && !request.overwriteConfirmed) {
    const mayReplace = await confirmOverwrite(preflight);
    return mayReplace ? confirmExport(bridge, capabilityId, { ...request, overwriteConfirmed: true }) : null;
  }
  if (!preflight.ready) {
    showExportFailure(refusalReason(preflight), 8000);
    return null;
  }
  const title = translate("export.preflightTitle");
  const isWanted = await confirmDialog(summaryOf(preflight), { title, confirmText: translate("export.start") });
  return isWanted ? request : null;
}

function confirmOverwrite({ desiredOutputName, replaced }: ExportPreflight): Promise<boolean> {
  const { count = 0, names = [] } = replaced ?? {};
  const files = names.join(", ") + (count > names.length ? "…" : "");
  const question =
    count > 0
      ? translate("export.overwriteRemoves", desiredOutputName, count, files)
      : translate("export.overwriteBody", desiredOutputName);
  return confirmDialog(question, {
    title: translate("export.overwriteTitle"),
    confirmText: translate("export.overwriteConfirm"),
    cancelText: translate("common.cancel"),
    danger: true,
  });
}

function refusalReason(preflight: ExportPreflight): string {
  const missing = preflight.missing?.length ?? 0;
  return missing > 0 ? translate("export.preflightMissing", missing) : failureReason(preflight);
}

function summaryOf(preflight: ExportPreflight): string {
  const { skippedByConflict, collision, desiredOutputName, outputName } = preflight;
  if (skippedByConflict) return translate("export.preflightSkip", desiredOutputName);
  const getsOwnName = collision && outputName !== desiredOutputName;
  const text = getsOwnName ? "export.preflightCollision" : "export.preflightSummary";
  return translate(text, preflight.totalFiles, formatSize(preflight.totalBytes), outputName);
}
