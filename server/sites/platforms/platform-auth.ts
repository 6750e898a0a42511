import { join } from "node:path";
import type { UnknownRecord } from "../../../common/exact-record.ts";
import { Failure } from "../../../common/failure.ts";
import { changeRecordFile, readRecordFile, replaceRecordFile } from "../../core/record-file.ts";
import type { SecretStore } from "../../core/secret-store.ts";

/** The sites that take a key of the user's, by the words that stand for them everywhere. */
export const PLATFORM_SECRET_FIELDS = ["printables", "thingiverse", "mmf", "sketchfab"] as const;
export type PlatformSource = (typeof PLATFORM_SECRET_FIELDS)[number];

const platformSecretKey = (name: PlatformSource) => `platform.${name}.token`;

const storageUnavailable = (error: unknown) =>
  new Failure(503, `Secure credential storage is unavailable: ${(error as Error).message}`);

/** Keeps the user's keys in the secret store. The file beside it, which once held them, keeps what else stands in it. */
export function createPlatformAuth({
  DATA_DIR,
  secretStore,
}: {
  DATA_DIR: string;
  secretStore: Pick<SecretStore, "getSecret" | "setSecret" | "deleteSecret">;
}) {
  const PLATFORM_AUTH_PATH = join(DATA_DIR, "platform-auth.json");
  return { readPlatformAuth, writePlatformAuth };

  /** The keys by the names of their sites, empty where there is none, and what else the file holds. */
  function readPlatformAuth(): UnknownRecord & Record<PlatformSource, string> {
    const metadata = readPlatformAuthMetadata();
    const keys = PLATFORM_SECRET_FIELDS.map((name) => [name, secretStore.getSecret(platformSecretKey(name))]);
    return { ...metadata, ...Object.fromEntries(keys) };
  }

  /** Stores each key that comes as a text, and deletes one that comes as null; whatever else comes changes nothing. */
  function writePlatformAuth(data: UnknownRecord): void {
    try {
      readPlatformAuthMetadata();
      for (const name of PLATFORM_SECRET_FIELDS) {
        const value = Object.hasOwn(data, name) ? data[name] : undefined;
        if (value === null) secretStore.deleteSecret(platformSecretKey(name));
        else if (typeof value === "string" && value.trim()) {
          secretStore.setSecret(platformSecretKey(name), value.trim());
        }
      }
      changeRecordFile(PLATFORM_AUTH_PATH, withoutKeys);
    } catch (error) {
      throw storageUnavailable(error);
    }
  }

  function readPlatformAuthMetadata(): UnknownRecord {
    try {
      const stored = readRecordFile(PLATFORM_AUTH_PATH) ?? {};
      const rest = withoutKeys(stored);
      if (Object.keys(rest).length === Object.keys(stored).length) return stored;
      for (const name of PLATFORM_SECRET_FIELDS) takeOver(name, stored[name]);
      replaceRecordFile(PLATFORM_AUTH_PATH, rest);
      return rest;
    } catch {
      return {}; // the next reader tries again
    }
  }

  /** A key that can't be stored safely is lost rather than kept in a file that others could read. */
  function takeOver(name: PlatformSource, value: unknown): void {
    if (typeof value !== "string" || !value) return;
    try {
      secretStore.setSecret(platformSecretKey(name), value);
    } catch {
      console.warn(`[Platforms] Removed legacy plaintext ${name} credential; secure storage was unavailable.`);
    }
  }
}

function withoutKeys(metadata: UnknownRecord): UnknownRecord {
  const names: readonly string[] = PLATFORM_SECRET_FIELDS;
  return Object.fromEntries(Object.entries(metadata).filter(([name]) => !names.includes(name)));
}
