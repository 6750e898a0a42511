import { readFileSync } from "node:fs";
import type { UnknownRecord } from "../../common/exact-record.ts";
import { whenScannedSync } from "../files/held-files.ts";
import { FOLDER_SETTINGS } from "./managed-folders.ts";
import { readRecordFile, replaceRecordFile } from "./record-file.ts";
import { CONFIG_SECRET_KEYS, type SecretStore } from "./secret-store.ts";

/** The settings as stored. People edit them by hand, so each reader checks the value that it takes. */
export type Settings = UnknownRecord;

/** Lies in what stands for settings that can't be read, and in each copy of that. */
const UNREAD = Symbol("unread");

const notReadBefore = () => new Error("The settings couldn't be read just now. Try again.");

const unreadable = (path: string, reason = "it is damaged") =>
  Object.assign(
    new Error(
      `${path} can't be read (${reason}), and may say where the library's files lie. ` +
        "Mend it, or move it away to start with the usual settings.",
    ),
    { code: "ERR_SETTINGS_UNREADABLE" },
  );

interface ConfigStore {
  /** The settings with the credentials filled in. Never throws. */
  readConfig(): Settings;
  /** Replaces all settings; the credentials among them go to the secret store first. */
  writeConfig(settings: Settings): void;
}

/**
 * Refuses to go on with settings that can't be read, unless they seem to name no folder: all that is imported would go to
 * the usual one, and what lies in theirs would be missing.
 */
export function requireFolderSettings(configPath: string): void {
  if (readRecordFile(configPath) !== null) return;
  let text: string;
  try {
    text = whenScannedSync(() => readFileSync(configPath, "utf8"));
  } catch (error) {
    throw unreadable(configPath, (error as NodeJS.ErrnoException).code);
  }
  // An empty one names none.
  if (FOLDER_SETTINGS.some((setting) => new RegExp(`${setting}(?!"\\s*:\\s*"")`).test(text)))
    throw unreadable(configPath);
}

/** Nothing is kept in memory: whatever changes the files, the next request knows it. */
export function createConfigStore({
  configPath,
  secretStore,
}: {
  configPath: string;
  secretStore: SecretStore;
}): ConfigStore {
  return { readConfig, writeConfig };

  function readConfig(): Settings {
    const stored = readRecordFile(configPath);
    if (stored === null) return Object.assign({ proxy: "" }, { [UNREAD]: true });
    if (stored === undefined) return secretStore.hydrateConfigSecrets({ proxy: "" });
    try {
      const { config, migrated } = secretStore.migrateLegacyConfigSecrets(stored);
      if (migrated) replaceRecordFile(configPath, config);
      return secretStore.hydrateConfigSecrets(config);
    } catch {
      return dropCredentials(stored);
    }
  }

  function writeConfig(settings: Settings) {
    if (UNREAD in settings) {
      requireFolderSettings(configPath); // the next start would go without them
      // A virus scanner had the file, or an editor was saving it: what it holds now would be lost.
      if (readRecordFile(configPath)) throw notReadBefore();
    }
    const config = secretStore.persistConfigSecrets(settings);
    replaceRecordFile(configPath, config);
  }

  /** A credential that the secret store can't take is lost rather than kept in a file that anyone can read. */
  function dropCredentials(stored: Settings): Settings {
    const rest = { ...stored };
    for (const key of CONFIG_SECRET_KEYS) delete rest[key];
    try {
      replaceRecordFile(configPath, rest);
    } catch {
      // The next read tries again.
    }
    return rest;
  }
}
