/*
 * Puts the steps of the sibling modules into one ordered list that leads a library from version to
 * version. Loading it changes no database: migration() only wraps the steps, and they run when a
 * caller invokes up with an open database. The order carries dependencies, both between versions
 * and within one. Version 3 adds hasDownloads before version 5 fills it, and version 6 adds
 * isCurrentVer, copies the files with it and then derives asset types from the copied rows.
 */
import type { Database } from "better-sqlite3";
import * as files from "./asset-files.ts";
import * as relations from "./asset-relations.ts";
import * as assets from "./asset-table.ts";
import { createTextIndex } from "./asset-text-index.ts";
import * as assistant from "./assistant.ts";
import * as imports from "./import-runs.ts";
import * as jobs from "./jobs.ts";
import * as logs from "./logs.ts";
import * as plugins from "./plugins.ts";
import * as workers from "./workers.ts";

interface Migration {
  /**
   * Rises through the list but with a gap, from 9 to 18. The place in the array therefore says
   * nothing about the version; compare this number instead.
   */
  version: number;
  name: string;
  /**
   * Works synchronously and reports failure by throwing. It opens no transaction of its own, so
   * whether a half-finished version is rolled back depends on the caller.
   */
  up(db: Database): void;
}

/**
 * What leads a library from version 1, the base schema, to the newest. Each may meet a library in which older builds
 * made some of its objects already. Libraries out there have run these: change none, append a new version instead.
 */
export const MIGRATIONS: readonly Migration[] = [
  migration(
    2,
    "new_tables",
    files.createFileTable,
    relations.createMembershipTable,
    relations.createTagTable,
    logs.createAuditLog,
    logs.createEvents,
    plugins.createPluginStorage,
    assistant.createAgentMemory,
    jobs.createJobQueue,
  ),
  migration(3, "new_model_columns", assets.addUsageColumns),
  migration(4, "fts5_search", createTextIndex),
  migration(5, "backfill_derived", assets.deriveHasDownloads, relations.copyTagLists, relations.copyPrimaryCollections),
  migration(6, "multi_file_support", files.addFileVersions, files.copyFileLists, assets.retypeDocumentsAndImages),
  migration(7, "cleanup_ttl", logs.addEventExpiry, plugins.addPluginStorageLimits, logs.deleteOldEvents),
  migration(8, "embedding_tables", jobs.addJobResult, assistant.createEmbeddings),
  migration(9, "add_versions_column", assets.addVersionSnapshots),
  migration(18, "source_hash_dedup", assets.addSourceHash),
  migration(
    19,
    "agent_engine_tables",
    assistant.createAutonomySettings,
    assistant.createWorkflowRecords,
    relations.createAssetEdges,
    plugins.createPluginToolSpecs,
  ),
  migration(20, "asset_pipeline_columns", assets.addPipelineColumns),
  migration(21, "asset_edges_created_at", relations.addEdgeTime(21)),
  migration(22, "asset_edges_created_at_retry", relations.addEdgeTime(22)),
  migration(23, "agent_suggestions_extra_columns", assistant.addSuggestionColumns),
  migration(24, "model_sort_order_and_last_printed", assets.addSortOrder),
  migration(25, "reanchor_engine_columns", assets.addSyncState, relations.createScanLog),
  migration(26, "plugin_registry", plugins.createPluginRegistry),
  migration(27, "agent_tool_confirmations", assistant.createToolConfirmations),
  migration(28, "agent_tool_logs", assistant.createToolLogs),
  migration(29, "plugin_asset_audit", relations.createPluginAssetAudit),
  migration(30, "productpack_v1_indexes", assets.indexProducts, relations.indexProductLinks),
  migration(31, "plugin_asset_metadata", relations.createPluginAssetMetadata),
  migration(32, "productpack_v1_asset_type_backfill", assets.retypeProductPacks),
  migration(33, "batch_task_contract", jobs.addJobProgress),
  migration(34, "plugin_signature_metadata", plugins.addPluginSignatures),
  migration(35, "import_run_tables", imports.createImportRuns),
  migration(36, "import_retry_lineage", imports.addRetryLineage),
  migration(37, "reconcile_model_file_index", files.addMissingFiles),
  migration(38, "capability_worker_runtime", workers.createWorkerRegistry, workers.createTaskLeases),
  migration(39, "plugin_security_sessions", plugins.createPluginSessions, plugins.createPluginApiAudit),
  migration(40, "task_durability_metadata", jobs.addJobDurability),
  migration(41, "worker_auth_credentials", workers.addWorkerScopes, workers.createWorkerCredentials),
];

/**
 * A function declaration is hoisted, which is why MIGRATIONS above can call it while the module
 * loads. As a const arrow function it would have to stand before the list.
 */
function migration(version: number, name: string, ...steps: ((db: Database) => void)[]): Migration {
  return {
    version,
    name,
    // Nothing runs until up is called. addEdgeTime(21) is different only in that it is called
    // while the list is built; the function it returns is the step that waits here.
    up: (db) => {
      // Steps run in the order of the arguments, and the first that throws stops the rest. In
      // version 6, retypeDocumentsAndImages placed before copyFileLists would miss the rows still
      // to be copied.
      for (const step of steps) step(db);
    },
  };
}
