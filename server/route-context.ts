import type { Database } from "better-sqlite3";
import type { Request, RequestHandler } from "express";
import type {} from "./access/request-fields.ts";
import type { WorkerCredentialService } from "./access/worker-credential-service.ts";
import type { LanguageModel } from "./ai/llm.ts";
import type { SchedulePreview } from "./assets/asset-pipeline.ts";
import type { AssetServices } from "./assets/asset-services.ts";
import type { RecordPluginAssetWrite } from "./assets/asset-write-audit.ts";
import type { AssetTypesService } from "./assets/types/asset-types-service.ts";
import type { AgentMemorySystem } from "./assistant/memory/memory-system.ts";
import type { PolicyEngine } from "./assistant/policy-engine.ts";
import type { AssetVectors } from "./assistant/search/asset-vectors.ts";
import type { EmbeddingQueue } from "./assistant/search/embedding-queue.ts";
import type { ToolGateway } from "./assistant/tool-gateway.ts";
import type { BuiltinTools } from "./assistant/tools/builtin-tool.ts";
import type { WorkflowEngine } from "./assistant/workflow/workflow-engine.ts";
import type { Backups } from "./core/backups.ts";
import type { Settings } from "./core/config.ts";
import type { EmitEvent, EventBus } from "./core/event-bus.ts";
import type { AppLog, AuditLog } from "./core/logs.ts";
import type { ManagedFolders } from "./core/managed-folders.ts";
import type { OutboundHttp } from "./core/outbound-http.ts";
import type { SecretStore } from "./core/secret-store.ts";
import type { GenerateModelCode } from "./db/asset-code.ts";
import type { ModelRow, ThinAssetRecord, tryParse } from "./db/asset-record.ts";
import type { WriteMetadata } from "./db/metadata-sidecar.ts";
import type { WholeLibrary } from "./db/whole-library.ts";
import type { FolderImportJobs } from "./imports/folder/folder-import-jobs.ts";
import type { ImportRetryRegistry } from "./imports/import-retry-registry.ts";
import type { ImportRunStore } from "./imports/import-run-store.ts";
import type { ReadPluginSignature } from "./plugins/packages/plugin-signature-status.ts";
import type { TrustedKeys } from "./plugins/packages/trusted-keys.ts";
import type { PluginDiscovery } from "./plugins/plugin-discovery.ts";
import type { PluginContributions } from "./plugins/plugin-registry.ts";
import type { PluginRuntimeTrust } from "./plugins/plugin-runtime-trust.ts";
import type { PluginSecurity } from "./plugins/plugin-security.ts";
import type { CapabilityRuntime } from "./tasks/capability-runtime.ts";
import type { TaskCancelService } from "./tasks/task-cancel-service.ts";
import type { TaskCreateService } from "./tasks/task-create-service.ts";
import type { TaskReadService } from "./tasks/task-read-service.ts";
import type { WorkerEnrollmentService } from "./tasks/worker-enrollment-service.ts";

/**
 * The services that routes share; one instance of each lives as long as the server. A family of routes names those it
 * uses: `registerTrashRoutes(app, { db, DIRS }: Pick<RouteContext, "db" | "DIRS">)`.
 */
export interface RouteContext extends AssetServices, OutboundHttp, AssistantServices {
  db: Database;
  DIRS: ManagedFolders;
  DATA_DIR: string;
  BACKUP_DIR: string;
  /** The folder that the server's own program files lie in. */
  SCRIPT_DIR: string;
  PORT: number;

  /** Lets only callers on this computer pass. */
  localOnly: RequestHandler;
  /** Whether the request comes from the desktop's own window, whose user can be asked. */
  isMainWindow: (req: Request) => boolean;
  /** Refuses pages of other sites, also those whose caller knows the agent key. */
  csrfGuard: RequestHandler;

  readConfig: () => Settings;
  writeConfig: (config: Settings) => void;
  secretStore: SecretStore;
  backups: Backups;
  emitEvent: EmitEvent;
  _inMemBus: EventBus;
  auditLog: AuditLog;
  appLog: AppLog;

  writeMetadata: WriteMetadata;
  generateModelCode: GenerateModelCode;
  /** The thin form of an asset's record. */
  rowToModel: (row: ModelRow) => ThinAssetRecord;
  tryParse: typeof tryParse;
  readDB: () => WholeLibrary;
  recordPluginAssetWrite: RecordPluginAssetWrite;
  schedulePreview: SchedulePreview;
  assetTypesService: AssetTypesService;
  importRunStore: ImportRunStore;
  importRetryRegistry: ImportRetryRegistry;
  folderImportJobs: FolderImportJobs;

  plugins: PluginDiscovery & Pick<PluginRuntimeTrust, "isReleaseAllowed">;
  pluginRuntimeTrust: PluginRuntimeTrust;
  pluginSecurity: PluginSecurity;
  pluginContributions: PluginContributions;
  readPluginSignature: ReadPluginSignature;
  /** The keys of those whose plug-ins may be installed. */
  trustedPluginKeys: TrustedKeys;
  /** Lists the plug-ins that can be downloaded, from the same host. */
  pluginCatalogUrl: string;

  taskCreateService: TaskCreateService;
  taskReadService: TaskReadService;
  taskCancelService: TaskCancelService;
  capabilityRuntime: CapabilityRuntime;
  workerCredentialService: WorkerCredentialService;
  workerEnrollmentService: WorkerEnrollmentService;
}

/** What the assistant works with; it is made from all the others. */
export interface AssistantServices {
  BUILTIN_TOOLS: BuiltinTools;
  policyEngine: PolicyEngine;
  toolGateway: ToolGateway;
  languageModel: LanguageModel;
  workflowEngine: WorkflowEngine;
  memorySystem: AgentMemorySystem;
  assetVectors: AssetVectors;
  embeddingQueue: EmbeddingQueue;
}

/** What every way takes by which new assets come in. */
export type ImportServices = Pick<
  RouteContext,
  | "db"
  | "DIRS"
  | "localOnly"
  | "emitEvent"
  | "auditLog"
  | "writeMetadata"
  | "recordPluginAssetWrite"
  | "generateModelCode"
  | "getModelById"
  | "insertAsset"
  | "schedulePreview"
  | "importRunStore"
>;
