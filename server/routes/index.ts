import type { Express } from "express";
import type { RouteContext } from "../route-context.ts";
import { registerAssetContract } from "./asset-contract.ts";
import { registerAuditLogRoutes } from "./audit-log.ts";
import { registerBackupRoutes } from "./backups.ts";
import { registerConfigRoutes } from "./config.ts";
import { registerConnectionTestRoutes } from "./connection-test.ts";
import { registerEventRoutes } from "./events.ts";
import { registerGcodeRoutes } from "./gcode-meta.ts";
import { registerImportJobRoutes } from "./import-jobs.ts";
import { registerImportRunRoutes } from "./import-runs.ts";
import { registerLibraryStatsRoutes } from "./library-stats.ts";
import { registerLogRoutes } from "./logs.ts";
import { registerMcpRoutes } from "./mcp.ts";
import { registerModelFileRoutes } from "./model-files.ts";
import { registerModelKitRoutes } from "./model-kits.ts";
import { registerModelOrderRoutes } from "./model-order.ts";
import { registerModelSelectionRoutes } from "./model-selections.ts";
import { registerModelUseRoutes } from "./model-use.ts";
import { registerModelVersionRoutes } from "./model-versions.ts";
import { registerModelRoutes } from "./models.ts";
import { registerModelListRoutes } from "./models-list.ts";
import { registerScanPreviewRoute } from "./scan-preview.ts";
import { registerStlAnalysisRoutes } from "./stl-analysis.ts";
import { registerThreeMfRoutes } from "./threemf.ts";
import { registerZipEntryRoutes } from "./zip-entry.ts";

/** Every family of routes, in the order in which a request meets them: of two that match a path, the earlier answers. */
const ROUTES: readonly ((app: Express, ctx: RouteContext) => void)[] = [
  // imports
  registerImportRunRoutes,
  // assets
  registerAssetContract,
  registerModelListRoutes,
  registerModelSelectionRoutes,
  registerLibraryStatsRoutes,
  registerModelKitRoutes,
  registerModelVersionRoutes,
  registerModelOrderRoutes, // the next ones would take "reorder" for an id
  registerModelRoutes,
  registerModelFileRoutes,
  registerStlAnalysisRoutes,
  // settings and upkeep
  registerMcpRoutes,
  registerConfigRoutes,
  registerBackupRoutes,
  registerLogRoutes,
  // folder imports
  registerScanPreviewRoute,
  registerImportJobRoutes,
  // previews
  registerZipEntryRoutes,
  registerThreeMfRoutes,
  registerGcodeRoutes,
  // tools
  registerConnectionTestRoutes,
  // events
  registerEventRoutes,
  registerAuditLogRoutes,
  registerModelUseRoutes,
];

export function registerRoutes(app: Express, ctx: RouteContext): void {
  for (const register of ROUTES) register(app, ctx);
}
