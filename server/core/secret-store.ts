import { join } from "node:path";
import { ownField, recordOrEmpty, type UnknownRecord } from "../../common/exact-record.ts";
import { readJsonFile } from "../files/json-file.ts";
import { readRecordFile, replaceRecordFile } from "./record-file.ts";

/** The settings that are credentials, each with the environment variable that overrides it. */
const CREDENTIAL_VARIABLES = {
  aiApiKey: "PLIVORA_AI_API_KEY",
  embeddingApiKey: "PLIVORA_EMBEDDING_API_KEY",
  mcpApiKey: "PLIVORA_MCP_API_KEY",
} as const;
export const CONFIG_SECRET_KEYS = Object.keys(CREDENTIAL_VARIABLES) as (keyof typeof CREDENTIAL_VARIABLES)[];

/** Encryption by the operating system that only this user can undo; the desktop shell offers it. */
export interface OsEncryption {
  isEncryptionAvailable(): boolean;
  encryptString(text: string): Buffer;
  decryptString(encrypted: Buffer): string;
}

export interface SecretStore {
  /** The stored text, or an empty one. Never throws. */
  getSecret(key: string): string;
  setSecret(key: string, value: string): void;
  deleteSecret(key: string): void;
  secretStorageInfo(): { available: boolean; provider: "test-memory" | "os-encrypted" | "unavailable" };
  /** The settings with the credentials filled in. */
  hydrateConfigSecrets(config: UnknownRecord): UnknownRecord;
  /** Stores the credentials among the settings (null deletes one), and answers the settings without them. */
  persistConfigSecrets(config: UnknownRecord): UnknownRecord;
  /** Takes in credentials that an older settings file still holds. */
  migrateLegacyConfigSecrets(config: UnknownRecord): { config: UnknownRecord; migrated: boolean };
}

/** Where values lie: in memory, or encrypted in a file. */
interface Vault {
  read(key: string): string;
  write(key: string, value: string): void;
  remove(key: string): void;
}

/** Keeps credentials. Without the system's encryption nothing is stored, and only the environment can provide them. */
export function createSecretStore({
  dataDir,
  encryption,
  inMemory = false,
}: {
  dataDir: string;
  encryption?: OsEncryption | null;
  /** For test runs: values vanish with the process, and no file is touched. */
  inMemory?: boolean;
}): SecretStore {
  let vault: Vault | null | undefined; // undefined until the system has been asked
  return {
    getSecret,
    setSecret,
    deleteSecret: (key) => requireVault().remove(key),
    secretStorageInfo,
    hydrateConfigSecrets,
    persistConfigSecrets,
    migrateLegacyConfigSecrets,
  };

  /** The system is asked once; its answer holds for the life of the process. */
  function findVault(): Vault | null {
    if (vault === undefined) vault = inMemory ? memoryVault() : openEncryptedVault(dataDir, encryption);
    return vault;
  }

  function requireVault(): Vault {
    const found = findVault();
    if (!found) throw storageUnavailable();
    return found;
  }

  function getSecret(key: string): string {
    const variable = CREDENTIAL_VARIABLES[key as keyof typeof CREDENTIAL_VARIABLES];
    return (variable && process.env[variable]) || findVault()?.read(key) || "";
  }

  function setSecret(key: string, value: string) {
    if (typeof value !== "string" || value === "") throw new Error("Credential value must be a non-empty string.");
    requireVault().write(key, value);
  }

  function secretStorageInfo(): ReturnType<SecretStore["secretStorageInfo"]> {
    if (!findVault()) return { available: false, provider: "unavailable" };
    return { available: true, provider: inMemory ? "test-memory" : "os-encrypted" };
  }

  function hydrateConfigSecrets(config: UnknownRecord): UnknownRecord {
    const hydrated = { ...config };
    for (const key of CONFIG_SECRET_KEYS) {
      const secret = getSecret(key);
      if (secret) hydrated[key] = secret;
    }
    return hydrated;
  }

  function persistConfigSecrets(config: UnknownRecord): UnknownRecord {
    const rest = { ...config };
    for (const key of CONFIG_SECRET_KEYS) {
      const value = rest[key];
      delete rest[key];
      if (value === null) requireVault().remove(key);
      else if (typeof value === "string" && value !== "") storeCredential(key, value);
    }
    return rest;
  }

  /** A save also hands back the credentials of the environment. If they can't be stored, the other settings still can. */
  function storeCredential(key: string, value: string): void {
    try {
      setSecret(key, value);
    } catch (error) {
      if (value !== getSecret(key)) throw error;
    }
  }

  function migrateLegacyConfigSecrets(config: UnknownRecord) {
    const rest = { ...config };
    let migrated = false;
    for (const key of CONFIG_SECRET_KEYS) {
      const value = rest[key];
      if (typeof value !== "string" || value === "") continue;
      setSecret(key, value);
      delete rest[key];
      migrated = true;
    }
    return { config: rest, migrated };
  }
}

const storageUnavailable = () =>
  new Error(
    "Secure credential storage is unavailable. Use the Plivora desktop app or provide the documented environment variable.",
  );

function memoryVault(): Vault {
  const values = new Map<string, string>();
  return {
    read: (key) => values.get(key) ?? "",
    write: (key, value) => void values.set(key, value),
    remove: (key) => void values.delete(key),
  };
}

function openEncryptedVault(dataDir: string, encryption?: OsEncryption | null): Vault | null {
  try {
    return encryption?.isEncryptionAvailable() ? encryptedVault(join(dataDir, "secrets.json"), encryption) : null;
  } catch {
    return null;
  }
}

function encryptedVault(path: string, encryption: OsEncryption): Vault {
  return { read, write, remove };

  function read(key: string): string {
    try {
      const encrypted = ownField(recordOrEmpty(readRecordFile(path)?.items), key);
      return typeof encrypted === "string" && encrypted
        ? encryption.decryptString(Buffer.from(encrypted, "base64"))
        : "";
    } catch {
      // Encrypted for another user or on another computer: as good as never stored.
      return "";
    }
  }

  function write(key: string, value: string) {
    writeItems({ ...readStoredItems(), [key]: encryption.encryptString(value).toString("base64") });
  }

  function remove(key: string) {
    const { [key]: removed, ...others } = readStoredItems();
    if (removed !== undefined) writeItems(others);
  }

  /** Fails while the file is out of reach: to write it anew without its other keys would lose them. */
  function readStoredItems(): UnknownRecord {
    return recordOrEmpty(recordOrEmpty(readJsonFile(path)).items);
  }

  function writeItems(items: UnknownRecord) {
    replaceRecordFile(path, { version: 1, items });
  }
}
