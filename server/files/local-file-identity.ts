import { createHash, type Hash } from "node:crypto";
import { closeSync, fstatSync, openSync, readSync } from "node:fs";
import { open } from "node:fs/promises";
import { digestFile } from "./file-digest.ts";
import { whenScanned, whenScannedSync } from "./held-files.ts";

export const LOCAL_FILE_FINGERPRINT_CHUNK = 65_536;

/**
 * The sampled fingerprint of a file: a key by which likely twins are found, never proof that two files are equal.
 * Null when the file can't be read.
 */
export async function fingerprintLocalFile(path: string): Promise<string | null> {
  try {
    const file = await whenScanned(() => open(path));
    try {
      const { size } = await file.stat();
      const hash = startFingerprint(size);
      for (const { position, length } of sampledRanges(size)) {
        const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, position);
        hash.update(buffer.subarray(0, bytesRead));
      }
      return hash.digest("hex");
    } finally {
      await file.close();
    }
  } catch {
    return null;
  }
}

/** The same fingerprint, for callers that can't wait. */
export function hashFileSHA256(path: string): string | null {
  try {
    const file = whenScannedSync(() => openSync(path, "r"));
    try {
      const { size } = fstatSync(file);
      const hash = startFingerprint(size);
      for (const { position, length } of sampledRanges(size)) {
        const buffer = Buffer.alloc(length);
        hash.update(buffer.subarray(0, readSync(file, buffer, 0, length, position)));
      }
      return hash.digest("hex");
    } finally {
      closeSync(file);
    }
  } catch {
    return null;
  }
}

/** The same fingerprint, of bytes in memory. */
export function fingerprintLocalBuffer(content: Uint8Array | string | null | undefined): string {
  const bytes = typeof content === "string" ? Buffer.from(content) : (content ?? new Uint8Array());
  const hash = startFingerprint(bytes.length);
  for (const { position, length } of sampledRanges(bytes.length)) {
    hash.update(bytes.subarray(position, position + length));
  }
  return hash.digest("hex");
}

/** The SHA-256 of every byte, which alone proves that two files are equal. Null when the file can't be read. */
export async function hashLocalFileContent(path: string): Promise<string | null> {
  return digestFile(path).catch(() => null);
}

function startFingerprint(sizeBytes: number): Hash {
  return createHash("sha256").update(`${sizeBytes}:`);
}

/** Head, middle and tail. They may overlap; stored fingerprints count on that. */
function sampledRanges(sizeBytes: number) {
  const chunk = LOCAL_FILE_FINGERPRINT_CHUNK;
  const ranges = [];
  if (sizeBytes > 0) ranges.push({ position: 0, length: Math.min(chunk, sizeBytes) });
  if (sizeBytes > 2 * chunk) ranges.push({ position: Math.floor(sizeBytes / 2) - chunk / 2, length: chunk });
  if (sizeBytes > chunk) ranges.push({ position: sizeBytes - chunk, length: chunk });
  return ranges;
}
