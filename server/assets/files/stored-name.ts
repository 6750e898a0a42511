import { extname } from "node:path";

/** File systems take 255 bytes; the rest is left for the number of a name that is taken. */
const MAX_NAME_BYTES = 240;
const LONGEST_EXTENSION = 16;

/** The name under which a file of an asset is stored; Chinese characters stay readable. */
export function storedName(prefix: string, name: string): string {
  return toLength(`${prefix}_${name.replace(/[^A-Za-z0-9._\-\u4e00-\u9fff]/g, "_")}`);
}

/** The same for a file from an address, which may be encoded in any way: only plain characters stay. */
export function plainStoredName(prefix: string, name: string): string {
  return toLength(`${prefix}_${name.replace(/[^A-Za-z0-9._-]/g, "_")}`);
}

function toLength(name: string): string {
  if (Buffer.byteLength(name) <= MAX_NAME_BYTES) return name;
  const extension = extname(name).slice(0, LONGEST_EXTENSION);
  let stem = name.slice(0, MAX_NAME_BYTES - extension.length);
  while (Buffer.byteLength(stem) + Buffer.byteLength(extension) > MAX_NAME_BYTES) stem = stem.slice(0, -1);
  return stem + extension;
}
