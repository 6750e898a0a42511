import { generateKeyPairSync, type KeyObject } from "node:crypto";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { listPackageFolder } from "../server/plugins/packages/package-files.ts";
import { signPluginDirectory } from "../server/plugins/packages/plugin-signing.ts";
import type { TrustedKeys } from "../server/plugins/packages/trusted-keys.ts";
import { createTestFolder, putFile } from "./folders.ts";
import { zip } from "./samples.ts";

interface SigningKey {
  keyId: string;
  privateKey: KeyObject;
}

interface PluginPackage {
  /** Stands over that of a plain plug-in "tidier". */
  manifest?: object;
  /** Further files, by their paths. */
  files?: Readonly<Record<string, string | Uint8Array>>;
  /** Without a key, the package stays unsigned. */
  key?: SigningKey;
}

/**
 * A key that signs packages. `trustedKeys` has it trusted; a started program trusts it when it finds `environment` in its
 * own.
 */
export function createSigningKey(keyId = "test-key") {
  const { privateKey, publicKey } = generateKeyPairSync("ed25519");
  const encoded = publicKey.export({ format: "der", type: "spki" }).toString("base64");
  const trustedKeys: TrustedKeys = new Map([[keyId, encoded]]);
  const environment = { PLIVORA_PLUGIN_TRUSTED_KEYS: JSON.stringify({ [keyId]: encoded }) };
  return { keyId, privateKey, trustedKeys, environment };
}

/** Puts a plug-in into the folder, and answers the folder. */
export function writePlugin(folder: string, { manifest, files = {}, key }: PluginPackage = {}): string {
  const whole = {
    manifestVersion: 3,
    id: "tidier",
    name: "Tidier",
    version: "1.0.0",
    entryPoint: "main.js",
    ...manifest,
  };
  const contents = { "manifest.json": JSON.stringify(whole), "main.js": "export default {};", ...files };
  for (const [path, content] of Object.entries(contents)) putFile(join(folder, path), content);
  if (key) {
    const { record, path } = signPluginDirectory(folder, key);
    writeFileSync(path, JSON.stringify(record));
  }
  return folder;
}

/** Writes a plug-in as an archive, and answers its path. */
export function writePluginZip(path: string, plugin?: PluginPackage): string {
  const folder = writePlugin(createTestFolder(), plugin);
  const files = listPackageFolder(folder).map((file) => [file.path, file.read(Number.POSITIVE_INFINITY)]);
  return putFile(path, zip(Object.fromEntries(files)));
}
