import type { Express } from "express";
import { API_V1 } from "../../common/app-error.ts";
import type { RouteContext } from "../route-context.ts";
import { registerAssetContract } from "./assets/asset-contract.ts";
import { registerAssetLineageRoutes } from "./assets/asset-lineage.ts";
import { registerAssetTypeRoutes } from "./assets/asset-types.ts";
import { registerBatchRoutes } from "./assets/batch.ts";
import { registerClassificationRoutes } from "./assets/classification.ts";
import { registerCollectionRoutes } from "./assets/collections.ts";
import { registerArchiveCoverRoutes, registerCoverRoutes } from "./assets/covers.ts";
import { registerFileAttachmentRoutes } from "./assets/file-attachments.ts";
import { registerLibraryStatsRoutes } from "./assets/library-stats.ts";
import { registerIndexRebuildRoutes, registerReconcileRoute, registerRepairRoutes } from "./assets/maintenance.ts";
import { registerModelFileVersionRoutes } from "./assets/model-file-versions.ts";
import { registerModelFileRoutes } from "./assets/model-files.ts";
import { registerModelKitRoutes } from "./assets/model-kits.ts";
import { registerModelOrderRoutes } from "./assets/model-order.ts";
import { registerModelSelectionRoutes } from "./assets/model-selections.ts";
import { registerModelUseRoutes } from "./assets/model-use.ts";
import { registerModelVersionRoutes } from "./assets/model-versions.ts";
import { registerModelRoutes } from "./assets/models.ts";
import { registerModelListRoutes } from "./assets/models-list.ts";
import { registerOpenFileRoutes } from "./assets/open-files.ts";
import { registerPrintLogRoutes } from "./assets/print-log.ts";
import { registerSourceReferenceRoutes } from "./assets/source-references.ts";
import { registerTrashRoutes } from "./assets/trash.ts";
import { registerAgentActivityRoutes } from "./assistant/agent-activity.ts";
import { registerAgentContextRoutes } from "./assistant/agent-context.ts";
import { registerAgentMemoryRoutes } from "./assistant/agent-memory.ts";
import { registerAgentToolRoutes } from "./assistant/agent-tools.ts";
import { registerAgentUndoRoute } from "./assistant/agent-undo.ts";
import { registerAiSettingsRoutes } from "./assistant/ai-settings.ts";
import { registerChatRoute } from "./assistant/chat.ts";
import { registerEmbeddingRoutes } from "./assistant/embeddings.ts";
import { registerMcpRoutes } from "./assistant/mcp.ts";
import { registerMemoryRoutes } from "./assistant/memories.ts";
import { registerPolicyRoutes } from "./assistant/policy.ts";
import { registerSearchRoutes } from "./assistant/search.ts";
import { registerSuggestionRoutes } from "./assistant/suggestions.ts";
import { registerWorkflowRoutes } from "./assistant/workflows.ts";
import { registerAppInfoRoute } from "./core/app-info.ts";
import { registerAuditLogRoutes } from "./core/audit-log.ts";
import { registerBackupRoutes } from "./core/backups.ts";
import { registerConfigRoutes } from "./core/config.ts";
import { registerConnectionTestRoutes } from "./core/connection-test.ts";
import { registerEventRoutes } from "./core/events.ts";
import { registerLogRoutes } from "./core/logs.ts";
import { registerShortcutRoute } from "./core/shortcut-url.ts";
import { registerAssetImportRoutes } from "./imports/asset-import.ts";
import { registerClassifyFoldersRoute } from "./imports/classify-folders.ts";
import { registerEagleImportRoutes } from "./imports/eagle-import.ts";
import { registerImportFromDownloadRoute } from "./imports/import-from-download.ts";
import { registerImportJobRoutes } from "./imports/import-jobs.ts";
import { registerImportRunRoutes } from "./imports/import-runs.ts";
import { registerMixedImportRoutes } from "./imports/mixed-import.ts";
import { registerRemoteAssetRoutes } from "./imports/remote-asset.ts";
import { registerScanAndImportRoute } from "./imports/scan-and-import.ts";
import { registerScanPreviewRoute } from "./imports/scan-preview.ts";
import { registerListingTextRoutes } from "./listings/listing-texts.ts";
import { registerProductRender } from "./listings/product-render.ts";
import { registerSellerFileRoutes } from "./listings/seller-files.ts";
import { registerSlicerRoutes } from "./listings/slicer.ts";
import { registerPluginAssetMetadataRoutes } from "./plugins/asset-metadata.ts";
import { registerPluginInstallationRoutes } from "./plugins/installation.ts";
import { registerPluginNetworkRoutes } from "./plugins/network.ts";
import { registerPluginRoutes } from "./plugins/plugins.ts";
import { registerPluginSessionRoutes } from "./plugins/sessions.ts";
import { registerPluginStorageRoutes } from "./plugins/storage.ts";
import { registerPluginToolRoutes } from "./plugins/tools.ts";
import { registerCadConvertRoutes } from "./previews/cad-convert.ts";
import { registerGcodeRoutes } from "./previews/gcode-meta.ts";
import { registerImageConvertRoutes } from "./previews/image-convert.ts";
import { registerStlAnalysisRoutes } from "./previews/stl-analysis.ts";
import { registerThreeMfRoutes } from "./previews/threemf.ts";
import { registerZipEntryRoutes } from "./previews/zip-entry.ts";
import { registerProductExportRoutes } from "./products/product-export.ts";
import { registerProductImportRoutes } from "./products/product-import.ts";
import { registerProductReadinessRoutes } from "./products/product-readiness.ts";
import { createMakerworldExtensionRouter } from "./sites/makerworld-extension.ts";
import { registerPlatforms } from "./sites/platforms.ts";
import { registerJobRoutes, registerTaskRoutes } from "./tasks/tasks.ts";
import { registerWorkerRoutes } from "./tasks/workers.ts";
import { createV1Router } from "./v1/router.ts";

/** Every family of routes, in the order in which a request meets them: of two that match a path, the earlier answers. */
const ROUTES: readonly ((app: Express, ctx: RouteContext) => void)[] = [
  // for other programs
  (app, ctx) => app.use(API_V1.basePath, createV1Router(ctx)),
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
  registerRemoteAssetRoutes,
  registerStlAnalysisRoutes,
  // products
  registerProductReadinessRoutes,
  registerProductExportRoutes,
  registerProductImportRoutes,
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
  registerImportFromDownloadRoute,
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
  registerEagleImportRoutes,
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
  // tasks
  registerTaskRoutes,
  registerJobRoutes,
  registerWorkerRoutes,
  registerAssetTypeRoutes,
  // listings
  registerSlicerRoutes,
  registerProductRender,
  registerSellerFileRoutes,
  registerListingTextRoutes,
  // model sites
  registerPlatforms,
  (app, ctx) => app.use(createMakerworldExtensionRouter(ctx)),
  // plug-ins
  registerPluginSessionRoutes,
  registerPluginRoutes,
  registerPluginInstallationRoutes,
  registerPluginStorageRoutes,
  registerPluginNetworkRoutes,
  registerPluginAssetMetadataRoutes,
  registerPluginToolRoutes,
  // the assistant
  registerAiSettingsRoutes,
  registerAgentUndoRoute,
  registerAgentMemoryRoutes,
  registerAgentToolRoutes,
  registerAgentContextRoutes,
  registerSearchRoutes,
  registerEmbeddingRoutes,
  registerSuggestionRoutes,
  registerAgentActivityRoutes,
  registerWorkflowRoutes,
  registerPolicyRoutes,
  registerMemoryRoutes,
  registerChatRoute,
];

export function registerRoutes(app: Express, ctx: RouteContext): void {
  for (const register of ROUTES) register(app, ctx);
}
