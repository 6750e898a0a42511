import { isPlainRecord } from "../../../common/exact-record.ts";
import shippedKeys from "../../plugin-trusted-keys.json" with { type: "json" };
import { isValidKeyId } from "./signature-record.ts";

/** The public keys of those whose plug-ins may be installed, by the ids of the keys. */
export type TrustedKeys = ReadonlyMap<string, string>;

/** The keys that this program trusts. The environment can add keys, but can't take the place of a shipped one. */
export function readTrustedPluginKeys(): TrustedKeys {
  try {
    const added = trustedKeyMapFromJson(process.env.PLIVORA_PLUGIN_TRUSTED_KEYS);
    return new Map([...added, ...trustedKeyMapFromJson(shippedKeys)]);
  } catch (error) {
    console.warn("[PluginSigning] Invalid trusted key configuration:", (error as Error).message);
    return new Map();
  }
}

/** Reads keys from a record, or its JSON text; they may also stand in its member `keys`. */
export function trustedKeyMapFromJson(source: unknown): TrustedKeys {
  const value: unknown = typeof source === "string" && source !== "" ? JSON.parse(source) : source;
  if (!isPlainRecord(value)) return new Map();
  const keys = typeof value.keys === "object" && value.keys !== null ? value.keys : value;
  if (!isPlainRecord(keys)) return new Map();
  return new Map(
    Object.entries(keys).filter((entry): entry is [string, string] => {
      const [keyId, publicKey] = entry;
      return isValidKeyId(keyId) && typeof publicKey === "string";
    }),
  );
}
