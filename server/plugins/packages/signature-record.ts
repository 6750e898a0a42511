/*
 * Reads the signature record of a plug-in package and turns it into the exact bytes that are
 * signed. normalizeSignatureRecord checks and rewrites each member and throws on the first defect;
 * canonicalSignaturePayload runs it again and serialises the outcome without the signature.
 * Signing and verifying both go through that payload, so a change in what is written here, or in
 * its order, makes records signed earlier fail. Whether a signature fits its key is not decided
 * here.
 */
import { createPublicKey, type KeyObject } from "node:crypto";
import { isPlainRecord } from "../../../common/exact-record.ts";
import { trimmed } from "../../../common/import-contract-values.ts";
import { isValidPluginId } from "../../../common/plugin-platform.ts";
import { HEX } from "../../files/exact-folder.ts";
import {
  duplicateFile,
  MAX_PLUGIN_PACKAGE_BYTES,
  normalizePackagePath,
  type PackageFileRecord,
  packageTooLarge,
  signingError,
  sortByPath,
} from "./package-files.ts";

/** What `plugin-signature.json` holds. The members are signed in this order, all but the last one. */
export interface SignatureRecord {
  signatureVersion: typeof PLUGIN_SIGNATURE_VERSION;
  algorithm: typeof PLUGIN_SIGNATURE_ALGORITHM;
  keyId: string;
  pluginId: string;
  version: string;
  publicKey: string;
  files: PackageFileRecord[];
  signature: string;
}

export const PLUGIN_SIGNATURE_VERSION = 1;
export const PLUGIN_SIGNATURE_ALGORITHM = "ed25519";

const MAX_VERSION_LENGTH = 64;

export function isValidKeyId(keyId: string): boolean {
  return /^[a-zA-Z0-9][a-zA-Z0-9._-]{0,127}$/.test(keyId);
}

/** Checks what a package says of its signature, and brings it into the one form that can be signed and compared. */
export function normalizeSignatureRecord(value: unknown): SignatureRecord {
  if (!isPlainRecord(value)) throw signingError(`plugin-signature.json must contain an object.`);
  const { signatureVersion, algorithm } = value;
  if (signatureVersion !== PLUGIN_SIGNATURE_VERSION) {
    throw signingError(`Unsupported plugin signature version: ${signatureVersion}`);
  }
  if (algorithm !== PLUGIN_SIGNATURE_ALGORITHM) {
    throw signingError(`Unsupported plugin signature algorithm: ${algorithm}`);
  }
  const keyId = trimmed(value.keyId);
  if (!isValidKeyId(keyId)) throw signingError("Plugin signature keyId is invalid.");
  const pluginId = trimmed(value.pluginId);
  if (!isValidPluginId(pluginId)) throw signingError("Plugin signature pluginId is invalid.");
  const version = trimmed(value.version);
  // A text of 64 characters passes, one of 65 doesn't. signPluginDirectory passes an empty text
  // for a manifest without a version, so such a package can't be signed.
  if (!version || version.length > MAX_VERSION_LENGTH) throw signingError("Plugin signature version is invalid.");
  const files = readFiles(value.files);
  const signature = readSignature(value.signature);
  const publicKey = normalizePublicKey(value.publicKey);
  // JSON.stringify writes the members in the order of this literal, not in that of the interface
  // or the incoming file, so moving one changes the signed bytes.
  return { signatureVersion, algorithm, keyId, pluginId, version, publicKey, files, signature };
}

/** The bytes that are signed. */
export function canonicalSignaturePayload(record: unknown): Buffer {
  // The signature can't cover itself, so it is dropped, but only after the whole record was
  // checked: a record still to be signed needs a well-formed placeholder there.
  const { signature: _, ...signed } = normalizeSignatureRecord(record);
  return Buffer.from(JSON.stringify(signed));
}

/** The one text for a key, however it was written. */
export function normalizePublicKey(value: unknown): string {
  return readPublicKey(value).export({ format: "der", type: "spki" }).toString("base64");
}

/**
 * Accepts other kinds of key in SPKI form too; isSignedBy is where anything but Ed25519 is turned
 * down.
 */
export function readPublicKey(value: unknown): KeyObject {
  if (typeof value !== "string" || !value.trim()) throw signingError("Plugin signature publicKey is required.");
  try {
    return createPublicKey({ key: Buffer.from(value, "base64"), format: "der", type: "spki" });
  } catch {
    throw signingError("Plugin signature publicKey is invalid.");
  }
}

function readFiles(value: unknown): PackageFileRecord[] {
  if (!Array.isArray(value) || value.length === 0) {
    throw signingError("Plugin signature files must be a non-empty array.");
  }
  const files = sortByPath(value.map(readFile));
  // Sorting puts equal paths side by side, so comparing neighbours is enough: a, b, a becomes a,
  // a, b and is caught at index 1. Index 0 has no neighbour and is compared with undefined.
  const repeated = files.find(({ path }, index) => path === files[index - 1]?.path);
  if (repeated) throw duplicateFile(repeated.path);
  if (files.reduce((sum, { bytes }) => sum + bytes, 0) > MAX_PLUGIN_PACKAGE_BYTES) throw packageTooLarge();
  return files;
}

function readFile(value: unknown): PackageFileRecord {
  if (!isPlainRecord(value)) throw signingError("Plugin signature contains an invalid file entry.");
  const path = normalizePackagePath(value.path);
  const sha256 = String(value.sha256).toLowerCase();
  // The text "12" becomes 12, while a missing size becomes NaN and is refused below.
  const bytes = Number(value.bytes);
  if (!HEX.test(sha256) || !Number.isSafeInteger(bytes) || bytes < 0) {
    throw signingError(`Plugin signature file entry is invalid: ${path}`);
  }
  return { path, sha256, bytes };
}

function readSignature(value: unknown): string {
  const signature = trimmed(value);
  if (!/^[A-Za-z0-9+/]+={0,2}$/.test(signature)) throw signingError("Plugin signature value is invalid.");
  // The pattern also lets through a single character such as "A", which holds six bits and so
  // decodes to no byte at all.
  if (Buffer.from(signature, "base64").length === 0) {
    throw signingError("Plugin signature value is not valid base64.");
  }
  return signature;
}
