import { once } from "node:events";
import { createServer, type Server } from "node:http";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import express, { type Express } from "express";
import { textOrEmpty } from "../common/exact-record.ts";
import { createDesktopReadAuth, type DesktopBrowserSessions } from "./access/desktop-read-auth.ts";
import { createRequestBoundary, readActor } from "./access/request-boundary.ts";
import { currentSession, shouldAutoOpenBrowser } from "./access/runtime-identity.ts";
import { createWorkerCredentialService } from "./access/worker-credential-service.ts";
import { createLanguageModel } from "./ai/llm.ts";
import { createPreviewScheduler, showStatus } from "./assets/asset-pipeline.ts";
import { createAssetServices } from "./assets/asset-services.ts";
import { createPluginAssetAudit } from "./assets/asset-write-audit.ts";
import { followMovedFile, isMainFile } from "./assets/main-file.ts";
import { scheduleLibraryRepairs } from "./assets/maintenance/library-repairs.ts";
import { requireStorageDisk } from "./assets/places/storage-folder.ts";
import { createMetadataWriter } from "./assets/sidecar-thread.ts";
import { initReanchorEngine } from "./assets/sources/reanchor-engine.ts";
import { finishPurges } from "./assets/trash/asset-purge.ts";
import { createAssetTypesService } from "./assets/types/asset-types-service.ts";
import { removeUnfinishedAssets } from "./assets/unfinished-assets.ts";
import { followOutsideAssistants } from "./assistant/mcp/outside-changes.ts";
import { AgentMemorySystem } from "./assistant/memory/memory-system.ts";
import { PolicyEngine } from "./assistant/policy-engine.ts";
import { initProactiveAgent } from "./assistant/proactive/proactive-agent.ts";
import { createAssetVectors } from "./assistant/search/asset-vectors.ts";
import { createEmbeddingQueue } from "./assistant/search/embedding-queue.ts";
import { createToolGateway } from "./assistant/tool-gateway.ts";
import { createBuiltinTools } from "./assistant/tools/builtin-tools.ts";
import type { GetMainWindow } from "./assistant/window-tools.ts";
import { WorkflowEngine } from "./assistant/workflow/workflow-engine.ts";
import { createBackups } from "./core/backups.ts";
import { createConfigStore, requireFolderSettings, type Settings } from "./core/config.ts";
import { reportCrash } from "./core/crash-reporter.ts";
import { claimDataFolder } from "./core/data-folder-claim.ts";
import { createEmitEvent, createEventBus } from "./core/event-bus.ts";
import { readJsonBody } from "./core/json-body.ts";
import { createLogs } from "./core/logs.ts";
import { openManagedFolders } from "./core/managed-folders.ts";
import { createOutboundHttp } from "./core/outbound-http.ts";
import { DEFAULT_PLUGIN_CATALOG_URL } from "./core/outside-addresses.ts";
import { openInBrowser } from "./core/outside-programs.ts";
import { noteProcessFailures } from "./core/process-failures.ts";
import { createSecretStore, type OsEncryption } from "./core/secret-store.ts";
import { startBanner } from "./core/start-banner.ts";
import { createModelCodeMaker, generateModelCode } from "./db/asset-code.ts";
import { modelToRow, rowToModel, tryParse } from "./db/asset-record.ts";
import { type LibraryOptions, openLibrary } from "./db/library.ts";
import { withSpareRoom } from "./db/spare-room.ts";
import { readWholeLibrary } from "./db/whole-library.ts";
import { builtFolder } from "./files/built.ts";
import { removeTemporaryFiles } from "./files/temporary-file.ts";
import { analyzeAndStore } from "./formats/asset-analyzer.ts";
import { createFolderImportJobs } from "./imports/folder/folder-import-jobs.ts";
import { endInterruptedFolderImports } from "./imports/folder/folder-import-tasks.ts";
import { createImportRetryRegistry } from "./imports/import-retry-registry.ts";
import { createImportRunStore } from "./imports/import-run-store.ts";
import { finishPluginChanges } from "./plugins/install/installer-folders.ts";
import { createSignatureReader } from "./plugins/packages/plugin-signature-status.ts";
import { readTrustedPluginKeys } from "./plugins/packages/trusted-keys.ts";
import { isPluginEnabled } from "./plugins/plugin-directory.ts";
import { createPluginDiscovery, userPluginRoot } from "./plugins/plugin-discovery.ts";
import type { EvaluatePluginDistribution } from "./plugins/plugin-distribution-policy.ts";
import { registerPlugins } from "./plugins/plugin-registry.ts";
import { createPluginRuntimeTrust, type PluginRuntimeRecord } from "./plugins/plugin-runtime-trust.ts";
import { createPluginSecurity } from "./plugins/plugin-security.ts";
import { runPreviewPipeline } from "./previews/preview-pipeline.ts";
import { removeStagedPackages } from "./products/import/package-staging.ts";
import { productPackContributions } from "./products/productpack-plugin-contributions.ts";
import { createProductTools } from "./products/tools/product-tools.ts";
import type { AssistantServices, RouteContext } from "./route-context.ts";
import { registerRuntimeIdentityRoute } from "./routes/core/runtime-identity.ts";
import { registerMedia, registerPage } from "./routes/core/static-files.ts";
import { registerFinalAnswers } from "./routes/final-answers.ts";
import { registerRoutes } from "./routes/index.ts";
import { createCapabilityRuntime } from "./tasks/capability-runtime.ts";
import { startJobProcessor } from "./tasks/job-processor.ts";
import { createTaskCancelService } from "./tasks/task-cancel-service.ts";
import { createTaskCreateService } from "./tasks/task-create-service.ts";
import { createTaskReadService } from "./tasks/task-read-service.ts";
import { createWorkerEnrollmentService } from "./tasks/worker-enrollment-service.ts";
import { startWorkerRecovery } from "./tasks/worker-recovery-scheduler.ts";
import { createWatermarkWorker } from "./workers/watermark-worker.ts";

declare global {
  /** How the desktop shell pairs browsers with its launch. No request can reach it. */
  var __qvDesktopBrowserSessions: DesktopBrowserSessions | undefined;
  /** The main window of the desktop shell, in whose page the tools of plug-ins run. */
  var __qvGetMainWindow: GetMainWindow | undefined;
  /** Asks the user of the desktop window whether the code of a plug-in may run. Only true counts as a yes. */
  var __qvConfirmPluginRuntime: ((plugin: PluginRuntimeRecord) => Promise<unknown>) | undefined;
}

/** What tests put in the place of that which was shipped. No setting can. */
export interface PluginReleaseOptions {
  /** Which plug-ins may run at all. */
  evaluatePluginDistribution?: EvaluatePluginDistribution;
  /** Where plug-ins are listed and downloaded. */
  pluginCatalogUrl?: string;
}

interface ServerOptions extends PluginReleaseOptions {
  /** Part of every address that the server answers to, so it must be known beforehand. */
  port: number;
  host?: string;
  /** An absolute path. */
  dataDir: string;
  /** Keeps library and credentials in memory, and the settings in a file of their own. */
  isTestDb?: boolean;
  /** What writers on this computer must show. A desktop launch needs one, and then reading takes it too. */
  writeToken?: string;
  /** "1" keeps the browser closed. */
  noAutoOpen?: string;
  /** Without it no credential can be stored. */
  encryption?: OsEncryption | null;
}

type Config = ReturnType<typeof openConfig>;
type Access = ReturnType<typeof createAccess>;

const SCRIPT_DIR = fileURLToPath(new URL("server", builtFolder));
const DAY_MS = 86_400_000;
const MAX_HEADER_BYTES = 65_536;
/** Those who come while the server is busy wait for it; without a place to wait some systems refuse them. */
const WAITING_CONNECTIONS = 2048;

/** What goes on beside the requests, in the order in which it starts; each answers how to stop it. */
const BACKGROUND_JOBS: Record<string, (ctx: RouteContext) => () => void> = {
  WorkerRecovery: ({ capabilityRuntime }) => startWorkerRecovery(capabilityRuntime),
  UnfinishedWork: (ctx) => {
    // Not sooner: another server that has the port may be in the middle of it.
    for (const folder of [ctx.DATA_DIR, ...Object.values(ctx.DIRS)]) removeTemporaryFiles(folder);
    endInterruptedImports(ctx);
    removeUnfinishedAssets(ctx);
    ctx.workflowEngine.cancelInterruptedRuns();
    finishPluginChanges(userPluginRoot(ctx.DATA_DIR));
    removeStagedPackages(ctx.DATA_DIR);
    return () => {};
  },
  PluginRegistry: (ctx) => {
    registerPlugins(ctx);
    return () => {};
  },
  Backup: startDailyBackup,
  LibraryRepairs: scheduleLibraryRepairs,
  ProactiveAgent: initProactiveAgent,
  JobProcessor: startOwnJobs,
  OutsideAssistants: followOutsideAssistants,
  WatermarkWorker: startWatermarkWorker,
  AssetVectors: completeAssetVectors,
  ReanchorEngine: initReanchorEngine,
};

/**
 * Builds the server, starts it, and answers its address and how to stop it. When a desktop launch has begun in this
 * process, the server belongs to it.
 */
export async function startServer(options: ServerOptions) {
  const letDataFolderGo = claimDataFolder(options.dataDir);
  try {
    const server = await openServer(options);
    return { ...server, stop: () => server.stop().finally(letDataFolderGo) };
  } catch (error) {
    letDataFolderGo(); // the process may go on to show why, while the user starts again
    throw error;
  }
}

async function openServer(options: ServerOptions) {
  const config = openConfig(options);
  const access = createAccess(options, config);
  const ctx = await createRouteContext(options, config, access);
  const server = createHttpServer(createApp(ctx, access));
  const { port, host = "127.0.0.1" } = options;
  await once(server.listen({ port, host, backlog: WAITING_CONNECTIONS }), "listening");

  const mayReport = () => Boolean(config.readConfig().crashReportsEnabled);
  const stopNoting = noteProcessFailures(ctx.appLog, (failure) => void reportCrash("server", failure, mayReport));
  console.log(startBanner({ port: ctx.PORT, dataDir: ctx.DATA_DIR }));
  if (shouldAutoOpenBrowser({ desktopSession: currentSession(), ...options })) {
    openInBrowser(`http://localhost:${ctx.PORT}`);
  }
  const stopJobs = startBackgroundJobs(ctx);
  await finishPurges(ctx).catch(({ message }) => console.warn("[trash] Purges aren't finished:", message));

  let stopped: Promise<void> | undefined;
  return {
    address: `http://127.0.0.1:${ctx.PORT}`,
    /** Whether an import would break off if the server ended now. */
    isImporting: () => ["running", "paused"].some((status) => ctx.importRunStore.list({ status }).length > 0),
    stop: () => (stopped ??= stop()),
  };

  async function stop() {
    stopJobs();
    const closed = new Promise((done) => server.close(done));
    server.closeAllConnections(); // event streams would never end by themselves
    await closed;
    globalThis.__qvDesktopBrowserSessions = undefined;
    ctx.db.close();
    stopNoting();
  }
}

/** The settings come first: who may ask depends on them, and where the library lies. */
function openConfig({ dataDir, isTestDb, encryption }: ServerOptions) {
  const secretStore = createSecretStore({ dataDir, encryption, inMemory: isTestDb });
  const configPath = join(dataDir, isTestDb ? "config.test.json" : "config.json");
  requireFolderSettings(configPath);
  return { secretStore, ...createConfigStore({ configPath, secretStore }) };
}

function createAccess({ port, writeToken }: ServerOptions, { readConfig }: Config) {
  const isDesktop = currentSession() !== null;
  const allowsDevelopmentPage = !isDesktop && process.env.NODE_ENV !== "production";
  const origin = `http://127.0.0.1:${port}`;
  const readAuth = createDesktopReadAuth({ desktop: isDesktop, token: writeToken, origin, readConfig });
  if (isDesktop) {
    const { mintTicket, revokeAll } = readAuth;
    globalThis.__qvDesktopBrowserSessions = Object.freeze({ mintTicket, revokeAll });
  }
  return { readAuth, ...createRequestBoundary({ port, readConfig, writeToken, allowsDevelopmentPage }) };
}

/** Makes every service once, each from the ones before it. */
async function createRouteContext(options: ServerOptions, config: Config, access: Access): Promise<RouteContext> {
  const { port: PORT, dataDir: DATA_DIR } = options;
  const BACKUP_DIR = join(DATA_DIR, "backups");
  const databasePath = options.isTestDb ? ":memory:" : join(DATA_DIR, "plivora.db");
  const library: LibraryOptions = {
    databasePath,
    backupDir: BACKUP_DIR,
    legacyPath: join(DATA_DIR, "db.json"),
    metadataDir: join(DATA_DIR, "metadata"),
    modelToRow: (record) => modelToRow(record, { thin: true }),
    generateModelCode,
  };
  const db = await withSpareRoom(databasePath, () => openLibrary(library));
  const DIRS = openManagedFolders(config.readConfig(), DATA_DIR);
  requireStorageDisk({ db, DIRS, DATA_DIR }, config.readConfig().downloadsDir);
  const _inMemBus = createEventBus();
  const emitEvent = createEmitEvent({ db, bus: _inMemBus });
  const logs = createLogs(db);
  const pluginServices = createPluginServices(options, { db, emitEvent });
  const { plugins } = pluginServices;
  const isPluginReleaseAllowed = (pluginId: string) => isPluginEnabled({ db, plugins }, pluginId);
  const workerCredentialService = createWorkerCredentialService({ db });
  const shared: Omit<RouteContext, keyof AssistantServices> = {
    db,
    DIRS,
    DATA_DIR,
    BACKUP_DIR,
    SCRIPT_DIR,
    PORT,
    localOnly: access.localOnly,
    isMainWindow: access.readAuth.isMainWindow,
    csrfGuard: access.csrfGuard,
    ...config,
    ...logs,
    _inMemBus,
    emitEvent,
    backups: createBackups({ db, backupDir: BACKUP_DIR, appLog: logs.appLog }),
    ...createOutboundHttp(config.readConfig),
    ...createAssetServices({ db, DIRS }),
    writeMetadata: createMetadataWriter({ db, DIRS }),
    generateModelCode: createModelCodeMaker(db),
    rowToModel: (row) => rowToModel(row, { thin: true }),
    tryParse,
    readDB: () => readWholeLibrary(db),
    recordPluginAssetWrite: createPluginAssetAudit(db),
    schedulePreview: createPreviewScheduler(runPreviewPipeline),
    assetTypesService: createAssetTypesService({ db }),
    importRunStore: createImportRunStore(db),
    importRetryRegistry: createImportRetryRegistry(),
    folderImportJobs: createFolderImportJobs(),
    ...pluginServices,
    taskCreateService: createTaskCreateService({ db, emitEvent, isPluginReleaseAllowed }),
    taskReadService: createTaskReadService({ db }),
    taskCancelService: createTaskCancelService({ db, emitEvent }),
    capabilityRuntime: createCapabilityRuntime({ db, emitEvent, isPluginReleaseAllowed }),
    workerCredentialService,
    workerEnrollmentService: createWorkerEnrollmentService({ db, emitEvent, workerCredentialService }),
  };
  return { ...shared, ...createAssistantServices(shared) };
}

function createAssistantServices(shared: Omit<RouteContext, keyof AssistantServices>): AssistantServices {
  // Tools of the rooms above the assistant's own join these here.
  const BUILTIN_TOOLS = new Map(Object.entries({ ...createBuiltinTools(shared), ...createProductTools(shared) }));
  const policyEngine = new PolicyEngine(shared.db);
  const getMainWindow = () => globalThis.__qvGetMainWindow?.() ?? null;
  const toolGateway = createToolGateway({ ...shared, BUILTIN_TOOLS, policyEngine, getMainWindow });
  const { executeAgentTool } = toolGateway;
  const languageModel = createLanguageModel(shared.readConfig);
  const assetVectors = createAssetVectors(shared.db); // first: the memory's index needs the same extension
  return {
    BUILTIN_TOOLS,
    policyEngine,
    toolGateway,
    languageModel,
    workflowEngine: new WorkflowEngine({ ...shared, builtinTools: BUILTIN_TOOLS, policyEngine, executeAgentTool }),
    assetVectors,
    embeddingQueue: createEmbeddingQueue({ ...shared, languageModel, assetVectors }),
    memorySystem: new AgentMemorySystem({
      db: shared.db,
      getEmbedding: languageModel.getEmbedding,
      embCfgFn: () => memoryModel(shared.readConfig()),
    }),
  };
}

/** Memories only get vectors from the user's own Ollama server. */
function memoryModel({ ollamaEndpoint, embeddingModel }: Settings) {
  const modelUrl = textOrEmpty(ollamaEndpoint);
  return modelUrl ? { modelUrl, modelName: textOrEmpty(embeddingModel) || "nomic-embed-text" } : undefined;
}

function createPluginServices(
  { dataDir, evaluatePluginDistribution, pluginCatalogUrl = DEFAULT_PLUGIN_CATALOG_URL }: ServerOptions,
  core: Pick<RouteContext, "db" | "emitEvent">,
) {
  const discovery = createPluginDiscovery(dataDir);
  const pluginRuntimeTrust = createPluginRuntimeTrust({
    discovery,
    desktopSession: currentSession(),
    confirm: async (plugin) => globalThis.__qvConfirmPluginRuntime?.(plugin),
    evaluatePluginDistribution,
  });
  const plugins = { ...discovery, isReleaseAllowed: pluginRuntimeTrust.isReleaseAllowed };
  const trustedPluginKeys = readTrustedPluginKeys();
  const readPluginSignature = createSignatureReader(trustedPluginKeys);
  return {
    plugins,
    pluginRuntimeTrust,
    pluginSecurity: createPluginSecurity({ ...core, plugins, pluginRuntimeTrust, readPluginSignature }),
    pluginContributions: productPackContributions,
    readPluginSignature,
    trustedPluginKeys,
    pluginCatalogUrl,
  };
}

/** The road of every request: the layers in the order in which it meets them, until one answers. */
function createApp(ctx: RouteContext, access: Access): Express {
  const app = express();
  app.disable("x-powered-by");
  // Who may ask what is decided by the path, so a path has one spelling only.
  app.enable("case sensitive routing");
  app.enable("strict routing");
  app.set("query parser", "simple");

  app.use(access.requestBoundary);
  app.use(access.readAuth.middleware);
  app.use(access.corsPolicy);
  app.use(access.localWriteGuard);
  app.use(...readJsonBody);
  registerRuntimeIdentityRoute(app);
  registerPage(app);
  registerMedia(app, ctx);
  app.use("/renderer-plugins", ctx.pluginRuntimeTrust.serve);
  app.use(readActor);
  app.use(ctx.pluginSecurity.middleware);
  registerRoutes(app, ctx);
  registerFinalAnswers(app, ctx);
  return app;
}

function createHttpServer(app: Express): Server {
  return createServer(
    {
      maxHeaderSize: MAX_HEADER_BYTES,
      requireHostHeader: false, // the boundary refuses a missing one like a wrong one
      requestTimeout: 0, // an upload of many gigabytes takes its time
      headersTimeout: 60_000,
    },
    app,
  );
}

function startBackgroundJobs(ctx: RouteContext): () => void {
  const stops: (() => void)[] = [];
  for (const [name, start] of Object.entries(BACKGROUND_JOBS)) {
    try {
      stops.push(start(ctx));
    } catch (error) {
      console.warn(`[${name}] init failed:`, (error as Error).message);
    }
  }
  return () => {
    for (const stop of stops) stop();
  };
}

/** Imports that the previous process didn't bring to an end are over: nothing else would ever end them. */
function endInterruptedImports({ db, importRunStore, appLog }: RouteContext): void {
  endInterruptedFolderImports(db);
  const { cancelled, failed } = importRunStore.recoverInterrupted();
  if (cancelled + failed > 0) {
    appLog("warn", `Recovered import runs after restart: ${cancelled} cancelled, ${failed} failed.`);
  }
}

/** The queue lies below those who know what an analysis is, so it gets from here what to do. */
function startOwnJobs(ctx: RouteContext): () => void {
  const { db, DIRS, emitEvent, plugins, memorySystem, languageModel } = ctx;
  return startJobProcessor({
    db,
    emitEvent,
    isPluginReleaseAllowed: (pluginId) => isPluginEnabled({ db, plugins }, pluginId),
    managedFolders: Object.values(DIRS),
    locateFile: (file) => followMovedFile({ db, DIRS, ...file }),
    analyzeFile({ modelId = "", ...file }) {
      return analyzeAndStore({ ...file, db, modelId, isMainFile: () => isMainFile({ db, DIRS, modelId, ...file }) });
    },
    setAnalysisStatus: (file, status) => showStatus("analysis_status", { db, DIRS, ...file }, status),
    memorySystem,
    loadCallLLM: async () => languageModel.callLLM,
  }).stop;
}

function completeAssetVectors({ assetVectors, appLog }: RouteContext): () => void {
  assetVectors
    .completeTable()
    .catch(({ message }: Error) => appLog("warn", `Search by meaning is incomplete: ${message}`));
  return () => {};
}

function startWatermarkWorker({ capabilityRuntime, DATA_DIR, DIRS }: RouteContext): () => void {
  const worker = createWatermarkWorker(capabilityRuntime, { roots: [DATA_DIR, ...Object.values(DIRS)] });
  worker.start();
  return worker.stop;
}

function startDailyBackup({ backups }: RouteContext): () => void {
  void backups.doBackup();
  const timer = setInterval(backups.doBackup, DAY_MS);
  return () => clearInterval(timer);
}
