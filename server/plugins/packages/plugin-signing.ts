import { createPrivateKey, createPublicKey, type KeyObject, sign, verify } from "node:crypto";
import { lstatSync } from "node:fs";
import { join, resolve } from "node:path";
import type { UnknownRecord } from "../../../common/exact-record.ts";
import { isValidPluginId } from "../../../common/plugin-platform.ts";
import type { ArchiveEntry } from "../../files/archive-reader.ts";
import { digest } from "../../files/exact-folder.ts";
import {
  findPluginPackageRoot,
  listPackageFolder,
  normalizePackagePath,
  type PackageFile,
  PLUGIN_SIGNATURE_FILE,
  packageFileRecords,
  parsePackageFile,
  readPackageManifest,
  signingError,
} from "./package-files.ts";
import {
  canonicalSignaturePayload,
  isValidKeyId,
  normalizePublicKey,
  normalizeSignatureRecord,
  PLUGIN_SIGNATURE_ALGORITHM,
  PLUGIN_SIGNATURE_VERSION,
  readPublicKey,
  type SignatureRecord,
} from "./signature-record.ts";
import type { TrustedKeys } from "./trusted-keys.ts";

/** What a package turned out to be. Any defect is thrown instead. */
export interface PackageVerification {
  status: "unsigned" | "signed-trusted" | "signed-untrusted";
  manifest: UnknownRecord;
  /** Names the signed content, whoever signed it. Null for an unsigned package, like the key's id. */
  fingerprint: string | null;
  keyId: string | null;
  trusted?: boolean;
}

interface VerificationOptions {
  trustedKeys?: TrustedKeys;
  expectedPluginId?: string;
}

interface SigningKey {
  /** A loaded key, or one in its PEM form. */
  privateKey: KeyObject | string;
  keyId: string;
}

/** Payloads are made of whole records, so one that is still to be signed gets this. */
const NO_SIGNATURE = "AA==";

/** Checks that a package is exactly what its signature says, and whether we trust the one who signed it. */
export function verifyPackageEntries(
  packageFiles: readonly PackageFile[],
  { trustedKeys = new Map(), expectedPluginId }: VerificationOptions = {},
): PackageVerification {
  const manifest = readPackageManifest(packageFiles);
  const signatureFile = packageFiles.find(({ path }) => path === PLUGIN_SIGNATURE_FILE);
  if (!signatureFile) return { status: "unsigned", manifest, fingerprint: null, keyId: null };

  const record = normalizeSignatureRecord(parsePackageFile(signatureFile, "Invalid plugin-signature.json: "));
  const { keyId, pluginId, version, files, publicKey } = record;
  if (pluginId !== String(manifest.id) || version !== String(manifest.version ?? "")) {
    throw signingError("Plugin signature does not match manifest id/version.");
  }
  if (expectedPluginId && pluginId !== expectedPluginId) {
    throw signingError("Plugin signature does not match the requested plugin id.");
  }
  if (JSON.stringify(packageFileRecords(packageFiles)) !== JSON.stringify(files)) {
    throw signingError("Plugin package file hashes do not match its signature.", "PLUGIN_PACKAGE_HASH_MISMATCH");
  }
  const payload = canonicalSignaturePayload(record);
  if (!isSignedBy(record, payload)) throw signingError("Plugin package signature verification failed.");

  const trustedKey = trustedKeys.get(keyId);
  const trusted = Boolean(trustedKey) && normalizePublicKey(trustedKey) === publicKey;
  return {
    status: trusted ? "signed-trusted" : "signed-untrusted",
    manifest,
    fingerprint: digest(payload),
    keyId,
    trusted,
  };
}

/** Checks a package that lies in a folder. */
export function verifyPluginDirectory(directory: string, options?: VerificationOptions): PackageVerification {
  return verifyPackageEntries(listPackageFolder(directory), options);
}

/** Checks a package in an archive, given its files without the folders. Answers those of the package, too. */
export function verifyPluginZipEntries(
  entries: readonly Pick<ArchiveEntry, "name" | "expandedBytes" | "read">[],
  options?: VerificationOptions,
): PackageVerification & { files: readonly PackageFile[] } {
  const rootPrefix = findPluginPackageRoot(entries.map(({ name }) => name));
  const files = entries.map(({ name, ...entry }) => ({
    ...entry,
    path: normalizePackagePath(name).slice(rootPrefix.length),
  }));
  return { ...verifyPackageEntries(files, options), files };
}

export function readPluginDirectoryManifest(directory: string): UnknownRecord {
  const manifest = lstatSync(join(directory, "manifest.json"), { throwIfNoEntry: false });
  if (!manifest?.isFile()) throw signingError("manifest.json not found in plugin directory.");
  return readPackageManifest(listPackageFolder(directory));
}

/** Signs a package in a folder. The caller stores the record, as JSON, at the path. */
export function signPluginDirectory(directory: string, key: SigningKey) {
  const files = listPackageFolder(directory);
  const { id, version } = readPackageManifest(files);
  const signed = createSignatureRecord({ pluginId: String(id), version: String(version ?? ""), files, ...key });
  return { ...signed, path: join(resolve(directory), PLUGIN_SIGNATURE_FILE) };
}

export function createSignatureRecord({
  pluginId,
  version,
  keyId,
  privateKey,
  files,
}: SigningKey & { pluginId: string; version: string; files: readonly PackageFile[] }): {
  record: SignatureRecord;
  fingerprint: string;
} {
  if (!isValidPluginId(pluginId)) throw signingError("pluginId is invalid.");
  if (!isValidKeyId(keyId)) throw signingError("keyId is invalid.");
  const key = typeof privateKey === "string" ? createPrivateKey(privateKey) : privateKey;
  if (key.type !== "private" || key.asymmetricKeyType !== "ed25519") {
    throw signingError("Plugin signing key must be an Ed25519 private key.");
  }
  const unsigned = {
    signatureVersion: PLUGIN_SIGNATURE_VERSION,
    algorithm: PLUGIN_SIGNATURE_ALGORITHM,
    keyId,
    pluginId,
    version,
    publicKey: createPublicKey(key).export({ format: "der", type: "spki" }).toString("base64"),
    files: packageFileRecords(files),
  } as const;
  const payload = canonicalSignaturePayload({ ...unsigned, signature: NO_SIGNATURE });
  const signature = sign(null, payload, key).toString("base64");
  return { record: { ...unsigned, signature }, fingerprint: digest(payload) };
}

/** Keys of other kinds would be checked by rules of their own, so they count as a wrong signature. */
function isSignedBy({ publicKey, signature }: SignatureRecord, payload: Buffer): boolean {
  const key = readPublicKey(publicKey);
  return key.asymmetricKeyType === "ed25519" && verify(null, payload, key, Buffer.from(signature, "base64"));
}
