import type { Express } from "express";
import type { RouteContext } from "../route-context.ts";
import { registerAppInfoRoute } from "./app-info.ts";
import { registerAssetContract } from "./asset-contract.ts";
import { registerAssetImportRoutes } from "./asset-import.ts";
import { registerAssetLineageRoutes } from "./asset-lineage.ts";
import { registerAssetTypeRoutes } from "./asset-types.ts";
import { registerAuditLogRoutes } from "./audit-log.ts";
import { registerBackupRoutes } from "./backups.ts";
import { registerBatchRoutes } from "./batch.ts";
import { registerCadConvertRoutes } from "./cad-convert.ts";
import { registerClassificationRoutes } from "./classification.ts";
import { registerClassifyFoldersRoute } from "./classify-folders.ts";
import { registerCollectionRoutes } from "./collections.ts";
import { registerConfigRoutes } from "./config.ts";
import { registerConnectionTestRoutes } from "./connection-test.ts";
import { registerArchiveCoverRoutes, registerCoverRoutes } from "./covers.ts";
import { registerEventRoutes } from "./events.ts";
import { registerFileAttachmentRoutes } from "./file-attachments.ts";
import { registerGcodeRoutes } from "./gcode-meta.ts";
import { registerImageConvertRoutes } from "./image-convert.ts";
import { registerImportJobRoutes } from "./import-jobs.ts";
import { registerImportRunRoutes } from "./import-runs.ts";
import { registerLibraryStatsRoutes } from "./library-stats.ts";
import { registerLogRoutes } from "./logs.ts";
import { registerIndexRebuildRoutes, registerReconcileRoute, registerRepairRoutes } from "./maintenance.ts";
import { registerMcpRoutes } from "./mcp.ts";
import { registerMixedImportRoutes } from "./mixed-import.ts";
import { registerModelFileVersionRoutes } from "./model-file-versions.ts";
import { registerModelFileRoutes } from "./model-files.ts";
import { registerModelKitRoutes } from "./model-kits.ts";
import { registerModelOrderRoutes } from "./model-order.ts";
import { registerModelSelectionRoutes } from "./model-selections.ts";
import { registerModelUseRoutes } from "./model-use.ts";
import { registerModelVersionRoutes } from "./model-versions.ts";
import { registerModelRoutes } from "./models.ts";
import { registerModelListRoutes } from "./models-list.ts";
import { registerOpenFileRoutes } from "./open-files.ts";
import { registerPrintLogRoutes } from "./print-log.ts";
import { registerScanAndImportRoute } from "./scan-and-import.ts";
import { registerScanPreviewRoute } from "./scan-preview.ts";
import { registerShortcutRoute } from "./shortcut-url.ts";
import { registerSourceReferenceRoutes } from "./source-references.ts";
import { registerStlAnalysisRoutes } from "./stl-analysis.ts";
import { registerThreeMfRoutes } from "./threemf.ts";
import { registerTrashRoutes } from "./trash.ts";
import { registerZipEntryRoutes } from "./zip-entry.ts";

/** Every family of routes, in the order in which a request meets them: of two that match a path, the earlier answers. */
const ROUTES: readonly ((app: Express, ctx: RouteContext) => void)[] = [
  // imports
  registerImportRunRoutes,
  registerMixedImportRoutes,
  // assets
  registerSourceReferenceRoutes, // their answers follow a contract of their own
  registerAssetContract,
  registerModelListRoutes,
  registerModelSelectionRoutes,
  registerLibraryStatsRoutes,
  registerModelKitRoutes,
  registerModelVersionRoutes,
  registerModelOrderRoutes, // the next ones would take "reorder" for an id
  registerModelRoutes,
  registerModelFileRoutes,
  registerAssetImportRoutes,
  registerStlAnalysisRoutes,
  // settings and upkeep
  registerMcpRoutes,
  registerConfigRoutes,
  registerBackupRoutes,
  registerLogRoutes,
  registerIndexRebuildRoutes,
  // folder imports
  registerScanPreviewRoute,
  registerImportJobRoutes,
  registerScanAndImportRoute,
  // previews
  registerZipEntryRoutes,
  registerThreeMfRoutes,
  registerCadConvertRoutes,
  registerGcodeRoutes,
  registerImageConvertRoutes,
  // collections and trash
  registerArchiveCoverRoutes,
  registerRepairRoutes,
  registerClassifyFoldersRoute,
  registerAssetLineageRoutes,
  registerCollectionRoutes,
  registerTrashRoutes,
  // tools
  registerConnectionTestRoutes,
  registerCoverRoutes,
  registerOpenFileRoutes,
  // many assets at once, and the files of one
  registerPrintLogRoutes,
  registerBatchRoutes,
  registerClassificationRoutes,
  registerModelFileVersionRoutes,
  registerFileAttachmentRoutes,
  registerShortcutRoute,
  // events
  registerEventRoutes,
  registerAuditLogRoutes,
  registerModelUseRoutes,
  registerReconcileRoute,
  registerAppInfoRoute,
  registerAssetTypeRoutes,
];

export function registerRoutes(app: Express, ctx: RouteContext): void {
  for (const register of ROUTES) register(app, ctx);
}
