import type { Database } from "better-sqlite3";
import { Failure } from "../../common/failure.ts";
import type { SecretStore } from "../core/secret-store.ts";
import { parseStored, SECURE_STORAGE_INDEX_KEY, writeRow } from "./plugin-storage.ts";

interface Stores {
  db: Database;
  secretStore: Pick<SecretStore, "getSecret" | "setSecret" | "deleteSecret">;
}

const MAX_SECURE_STORAGE_BYTES = 64 * 1024;
const MAX_SECURE_KEYS = 256;

/** A secret of a plug-in, undefined when there is none. */
export function readSecureValue({ secretStore }: Stores, pluginId: string, key: string): unknown {
  const text = secretStore.getSecret(secureStorageKey(pluginId, key));
  return text === "" ? undefined : parseStored(text);
}

/** Keeps a secret. Its key is noted first: a removal of the plug-in finds its secrets by the notes alone. */
export function storeSecureValue({ db, secretStore }: Stores, pluginId: string, key: string, value: unknown): void {
  const name = secureStorageKey(pluginId, key);
  const text = JSON.stringify(value) ?? ""; // the secret store refuses an empty text
  if (Buffer.byteLength(text) > MAX_SECURE_STORAGE_BYTES) {
    throw new Failure(413, "Secure storage item exceeds 64 KB.");
  }
  const before = readSecureStorageIndex(db, pluginId);
  if (!before.includes(key)) {
    if (before.length >= MAX_SECURE_KEYS) throw new Failure(413, "Secure storage holds at most 256 items.");
    writeSecureStorageIndex(db, pluginId, [...before, key]);
  }
  try {
    secretStore.setSecret(name, text);
  } catch (error) {
    writeSecureStorageIndex(db, pluginId, before);
    throw error;
  }
}

export function deleteSecureValue({ db, secretStore }: Stores, pluginId: string, key: string): void {
  secretStore.deleteSecret(secureStorageKey(pluginId, key));
  const others = readSecureStorageIndex(db, pluginId).filter((one) => one !== key);
  writeSecureStorageIndex(db, pluginId, others);
}

/** Deletes every secret of a plug-in. When that fails, those that are left can still be found. */
export function deletePluginSecureStorage(stores: Stores, pluginId: string): void {
  for (const key of readSecureStorageIndex(stores.db, pluginId)) deleteSecureValue(stores, pluginId, key);
}

function secureStorageKey(pluginId: string, key: string): string {
  if (key === "" || key.length > 240 || /[\0\r\n]/.test(key)) throw new Error("Invalid secure storage key.");
  return `plugin.${pluginId}.storage.${encodeURIComponent(key)}`;
}

function readSecureStorageIndex(db: Database, pluginId: string): string[] {
  const text = db
    .prepare<[string, string], string>("SELECT value FROM plugin_storage WHERE pluginId = ? AND key = ?")
    .pluck()
    .get(pluginId, SECURE_STORAGE_INDEX_KEY);
  const keys = parseStored(text ?? "[]");
  return Array.isArray(keys) ? keys.filter((key) => typeof key === "string") : [];
}

function writeSecureStorageIndex(db: Database, pluginId: string, keys: readonly string[]): void {
  writeRow(db, pluginId, SECURE_STORAGE_INDEX_KEY, JSON.stringify(keys));
}
