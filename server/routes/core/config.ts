import type { Express } from "express";
import { requireInteractiveUser } from "../../access/caller.ts";
import { LOCAL_OLLAMA } from "../../ai/llm.ts";
import { prepareStorageFolder } from "../../assets/places/storage-folder.ts";
import type { Settings } from "../../core/config.ts";
import type { RouteContext } from "../../route-context.ts";

const CHANGEABLE_SETTINGS = [
  "downloadsDir",
  "lanEnabled",
  "proxy",
  "mcpApiKey",
  "ollamaEndpoint",
  "ollamaModel",
  "embeddingEndpoint",
  "embeddingModel",
  "embeddingDimensions",
  "semanticSearchEnabled",
  "nlQueryEnabled",
  "crashReportsEnabled",
  "closeAction",
] as const;
/** Stands for a key that is set; the key itself never leaves the server. */
const HIDDEN_KEY = "***";

type ConfigContext = Pick<
  RouteContext,
  "db" | "localOnly" | "DIRS" | "DATA_DIR" | "readConfig" | "writeConfig" | "secretStore"
>;

export function registerConfigRoutes(app: Express, ctx: ConfigContext): void {
  const { localOnly, readConfig, writeConfig } = ctx;

  app.get("/api/config/proxy", localOnly, (_req, res) => {
    res.json({ proxy: readConfig().proxy || "" });
  });

  app.post("/api/config/proxy", localOnly, (req, res) => {
    const proxy = req.body.proxy || "";
    writeConfig({ ...readConfig(), proxy });
    res.json({ success: true, proxy });
  });

  app.get("/api/settings", localOnly, (_req, res) => {
    res.json(settingsView(readConfig(), ctx));
  });

  app.post("/api/settings", localOnly, (req, res) => {
    const stored = readConfig();
    const shown = settingsView(stored, ctx);
    const changes = requestedChanges(req.body);
    const { embeddingEndpoint = shown.embeddingEndpoint } = changes;
    if (embeddingEndpoint !== shown.embeddingEndpoint) {
      requireInteractiveUser(req, "choose where the key for embeddings goes");
    }
    // The next start can't do without this folder, so a wrong one is refused now. None at all means the usual one.
    const { downloadsDir = null } = changes;
    const isNewFolder = downloadsDir !== null && downloadsDir !== "" && downloadsDir !== stored.downloadsDir;
    if (isNewFolder) prepareStorageFolder(ctx, downloadsDir);
    try {
      writeConfig({ ...stored, ...changes });
      res.json({ ok: true, credentialStorage: ctx.secretStore.secretStorageInfo().provider });
    } catch (error) {
      res.status(503).json({ error: (error as Error).message || "Secure credential storage is unavailable." });
    }
  });
}

function settingsView(config: Settings, { DIRS, DATA_DIR, secretStore }: ConfigContext) {
  return {
    downloadsDir: DIRS.downloads,
    dataDir: DATA_DIR,
    proxy: config.proxy || "",
    lanEnabled: Boolean(config.lanEnabled),
    mcpApiKey: config.mcpApiKey ? HIDDEN_KEY : "",
    mcpApiKeySet: Boolean(config.mcpApiKey),
    ollamaEndpoint: config.ollamaEndpoint || LOCAL_OLLAMA,
    ollamaModel: config.ollamaModel || "llama3",
    embeddingEndpoint: config.embeddingEndpoint || LOCAL_OLLAMA,
    embeddingModel: config.embeddingModel || "nomic-embed-text",
    embeddingDimensions: config.embeddingDimensions || 768,
    semanticSearchEnabled: Boolean(config.semanticSearchEnabled),
    nlQueryEnabled: Boolean(config.nlQueryEnabled),
    crashReportsEnabled: Boolean(config.crashReportsEnabled),
    closeAction: config.closeAction === "quit" ? "quit" : "tray",
    credentialStorage: secretStore.secretStorageInfo().provider,
  };
}

function requestedChanges(body: Settings): Settings {
  const changes: Settings = {};
  for (const key of CHANGEABLE_SETTINGS) {
    if (body[key] !== undefined) changes[key] = body[key];
  }
  // Whoever sends back the settings as they were shown means the key that is set, not a key of three stars.
  if (changes.mcpApiKey === HIDDEN_KEY) delete changes.mcpApiKey;
  return changes;
}
