import { createHash } from "node:crypto";
import { join } from "node:path";
import { createTestFolder, putFile } from "./folders.ts";
import { zip } from "./samples.ts";

interface PackedProduct {
  /** The product's files, by the names of their entries. */
  files?: Record<string, string | Uint8Array>;
  product?: object;
  manifest?: object;
  /** Takes the place of the digests of the files; null leaves them out. */
  checksums?: object | null;
  /** Further entries. */
  members?: Record<string, string | Uint8Array>;
}

const FORMAT = { schema: "com.plivora.productpack", version: "1.0.0" };

/** The bytes of a product's package. */
export function packProduct({
  files = {},
  product = { ...FORMAT, title: "Lamp" },
  manifest = FORMAT,
  checksums = { files: digestsOf(files) },
  members = {},
}: PackedProduct = {}): Buffer {
  return zip({
    ...files,
    "manifest.json": JSON.stringify(manifest),
    "product.json": JSON.stringify(product),
    ...(checksums && { "checksums.json": JSON.stringify(checksums) }),
    ...members,
  });
}

/** Writes a package into a file of its own, and answers its path. */
export function putPackage(pack: PackedProduct | Buffer = {}): string {
  const bytes = Buffer.isBuffer(pack) ? pack : packProduct(pack);
  return putFile(join(createTestFolder(), "lamp.productpack"), bytes);
}

/** Changes what an archive says of the size of one of its entries. */
export function forgeSize(archive: Buffer, entryName: string, bytes: number): Buffer {
  const forged = Buffer.from(archive);
  const record = forged.lastIndexOf(entryName) - DIRECTORY_RECORD_BYTES;
  forged.writeUInt32LE(bytes, record + 24);
  return forged;
}

/** Changes the first byte of an entry's content, which stands behind its name. */
export function changeByte(archive: Buffer, entryName: string): Buffer {
  const changed = Buffer.from(archive);
  changed[changed.indexOf(entryName) + entryName.length]! ^= 0b11000;
  return changed;
}

/** Gives an entry another name of the same length, also one that another entry has: no tool would pack that. */
export function renameEntry(archive: Buffer, from: string, to: string): Buffer {
  return Buffer.from(archive.toString("latin1").replaceAll(from, to), "latin1");
}

const DIRECTORY_RECORD_BYTES = 46;

function digestsOf(files: Record<string, string | Uint8Array>) {
  const digest = (content: string | Uint8Array) => createHash("sha256").update(content).digest("hex");
  return Object.fromEntries(Object.entries(files).map(([name, content]) => [name, { sha256: digest(content) }]));
}
