import { readdirSync } from "node:fs";
import { isAbsolute } from "node:path";
import type { Express } from "express";
import { NOTES_FOLDER } from "../../assets/unfinished-notes.ts";
import type { Settings } from "../../core/config.ts";
import { makeFolder } from "../../core/managed-folders.ts";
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
const LOCAL_OLLAMA = "http://localhost:11434";
/** Stands for a key that is set; the key itself never leaves the server. */
const HIDDEN_KEY = "***";

type ConfigContext = Pick<
  RouteContext,
  "localOnly" | "DIRS" | "DATA_DIR" | "readConfig" | "writeConfig" | "secretStore"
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
    const changes = requestedChanges(req.body);
    const folderFault = faultOfFolder(changes.downloadsDir, ctx.DIRS.downloads);
    if (folderFault) {
      res.status(400).json({ error: folderFault });
      return;
    }
    try {
      writeConfig({ ...readConfig(), ...changes });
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

/** The next start can't do without this folder, so a wrong one is refused now. None at all means the usual one. */
function faultOfFolder(folder: unknown, current: string): string | null {
  if (folder === undefined || folder === null || folder === "" || folder === current) return null;
  if (typeof folder !== "string" || !isAbsolute(folder)) return "The downloads folder must be an absolute path.";
  try {
    makeFolder(folder);
    // All that lies there counts as the library's own: a deleted asset would take the user's file of its name along.
    const names = readdirSync(folder);
    const isOurs = names.length === 0 || names.includes(NOTES_FOLDER);
    return isOurs ? null : "Choose an empty folder for the library's files.";
  } catch (error) {
    return `The downloads folder can't be used: ${(error as Error).message}`;
  }
}
