import { apiClient } from "../../shell/api.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { translate } from "../../shell/i18n.ts";
import { showToast } from "../../shell/toast.ts";
import { passesExportGate } from "./export-gate.ts";
import { type ExportProgress, showExportFailure } from "./export-progress.ts";
import { exportErrorMessage } from "./export-resolution.ts";
import { desktopForExport, runExport } from "./export-run.ts";

/** Exports a product as one package; the server says whether it is complete. */
export async function exportProductPackToComputer(product: Asset): Promise<ExportProgress | null> {
  try {
    if (!(await passesExportGate(product))) return null;
    const bridge = desktopForExport();
    if (!bridge || !(await isComplete(product))) return null;
    const directory = await bridge.chooseExportDirectory();
    if (!directory) return null;
    const request = { format: "productpack", productId: product.id, scope: "asset", scopeLabel: product.name };
    return await runExport(bridge, { capabilityId: directory.capabilityId, request }, 1);
  } catch (error) {
    showExportFailure(exportErrorMessage(error));
    return null;
  }
}

async function isComplete({ id }: Asset): Promise<boolean> {
  const path = `/api/product-pack/${encodeURIComponent(id)}/export-preflight`;
  const { ready, missing } = await apiClient.get<{ ready: boolean; missing?: unknown[] }>(path);
  if (!ready) showToast(translate("export.productPackMissing", missing?.length ?? 0), "error", 8000);
  return ready;
}
