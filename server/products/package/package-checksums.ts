import { createHash } from "node:crypto";
import { isPlainRecord, ownField, type UnknownRecord } from "../../../common/exact-record.ts";
import { textOf } from "../../../common/product/loose-values.ts";
import { normalizeArchiveEntryName } from "./entry-name.ts";

/** What an entry, or a file, has to hold. */
export interface ContentChecksum {
  sha256: string;
  bytes: number;
}

export function checksumBuffer(content: string | Uint8Array): string {
  return createHash("sha256").update(content).digest("hex");
}

/** The digests of a package's entries, by their names; older packages have them without a frame. */
export function checksumsByName(checksums: UnknownRecord): UnknownRecord {
  return isPlainRecord(checksums.files) ? checksums.files : checksums;
}

/** The digest that a package gives for an entry, in small letters; empty when it gives none. */
export function productPackExpectedChecksum(checksums: UnknownRecord, entryName: string): string {
  return readDigest(ownField(checksumsByName(checksums), entryName));
}

/** A digest as it stands in a checksum record: alone or in a map, and with or without the name of its algorithm. */
export function readDigest(value: unknown): string {
  return textOf(isPlainRecord(value) ? value.sha256 : value)
    .replace(/^sha256:/i, "")
    .trim()
    .toLowerCase();
}

/** A list as `sha256sum` writes and checks it. */
export function checksumsSha256Text(checksums: Readonly<Record<string, ContentChecksum>>): string {
  return Object.entries(checksums)
    .sort(([a], [b]) => a.localeCompare(b))
    .map(([name, { sha256 }]) => `${sha256}  ${name}\n`)
    .join("");
}

export function parseChecksumsSha256(text: string): UnknownRecord {
  const lines = [...text.matchAll(/^[ \t]*([0-9a-f]{64})(.*)$/gim)];
  const files = lines.map(([, sha256, name]) => [normalizeArchiveEntryName(name!.trim()), sha256]);
  return { algorithm: "sha256", files: Object.fromEntries(files) };
}
