import { createHash, randomUUID } from "node:crypto";
import { constants } from "node:fs";
import { lstat, mkdir, open, realpath, rm } from "node:fs/promises";
import { isAbsolute, join, normalize } from "node:path";
import { exactRecord, RefusedValue, text } from "../../../common/exact-record.ts";
import { fixedFailures, orFail } from "../../../common/fixed-failures.ts";
import { renameWhenFree } from "../../files/held-files.ts";
import {
  type AssetObject,
  type AssetStorage,
  MAX_OBJECT_BYTES,
  MEDIA_TYPES,
  type MediaType,
  OBJECT_FORMAT_VERSION,
  type StoredAssetObject,
} from "./asset-object-store.ts";

/** How a media type stands in a record, and how the names of its records end. */
const FORMATS: Readonly<Record<MediaType, { code: number; extension: string }>> = {
  "image/png": { code: 1, extension: "png" },
  "image/jpeg": { code: 2, extension: "jpg" },
  "image/webp": { code: 3, extension: "webp" },
  "application/json": { code: 4, extension: "json" },
};

/** Eight characters, the code of the media type, the length of the object in four bytes, and its digest. */
const MAGIC = "QZASSET1";
const HEADER_BYTES = 8 + 1 + 4 + 32;

const failures = fixedFailures("asset_local_file", {
  invalid: "Asset local file configuration is invalid.",
  write_failed: "Asset local file write failed.",
  read_failed: "Asset local file read failed.",
});

const readOptions = exactRecord({ rootDir: text({ maxLength: 4_096, pattern: /^[^\0\r\n]+$/ }) });

/** Keeps each object in a file of its own, directly in one folder. No link may lead there. */
export function createAssetLocalFileImplementation(options: { rootDir: string }): AssetStorage {
  const { rootDir } = orFail(failures.invalid, () => readOptions(options));
  if (!isAbsolute(rootDir) || normalize(rootDir) !== rootDir) throw failures.invalid();
  return Object.freeze({
    write: (object: AssetObject) => orFail(failures.write_failed, () => write(object)),
    read: ({ assetId }: { assetId: string }) => orFail(failures.read_failed, () => read(assetId)),
  });

  /** A kill leaves the whole record, or a temporary file that nobody reads. */
  async function write(object: AssetObject): Promise<string> {
    const { assetId, header } = frameRecord(object);
    await mkdir(rootDir, { recursive: true, mode: 0o700 });
    await requireRealRoot();
    const temporaryPath = join(rootDir, `.tmp-${randomUUID()}`);
    try {
      await writeNewFile(temporaryPath, [header, object.bytes]);
      await putInPlace(temporaryPath, assetId);
    } catch (error) {
      await rm(temporaryPath, { force: true });
      throw error;
    }
    return assetId;
  }

  async function putInPlace(temporaryPath: string, assetId: string): Promise<void> {
    try {
      await renameWhenFree(temporaryPath, join(rootDir, assetId));
    } catch {
      // Windows replaces no file that somebody has open. If that one is whole, it is the same.
      await read(assetId);
      await rm(temporaryPath);
    }
  }

  async function read(assetId: string): Promise<StoredAssetObject> {
    const mediaType = MEDIA_TYPES.find((type) => assetId.endsWith(`.${FORMATS[type].extension}`));
    if (!mediaType || !/^sha256-[0-9a-f]{64}\.[a-z]+$/.test(assetId)) throw new RefusedValue();
    await requireRealRoot();
    const record = await readRegularFile(join(rootDir, assetId), HEADER_BYTES + MAX_OBJECT_BYTES);
    const object = { mediaType, bytes: record.subarray(HEADER_BYTES) };
    // What is whole looks as if it had just been written, down to its name.
    const expected = frameRecord(object);
    const isWhole = expected.assetId === assetId && expected.header.equals(record.subarray(0, HEADER_BYTES));
    if (!isWhole) throw new RefusedValue();
    return { assetId, ...object };
  }

  async function requireRealRoot(): Promise<void> {
    const isReal = comparable(await realpath(rootDir)) === comparable(rootDir);
    if (!isReal) throw new RefusedValue();
  }
}

function frameRecord({ mediaType, bytes }: AssetObject) {
  const digest = createHash("sha256").update(`${OBJECT_FORMAT_VERSION}\0${mediaType}\0`).update(bytes).digest();
  const { code, extension } = FORMATS[mediaType];
  const length = Buffer.alloc(4);
  length.writeUInt32BE(bytes.length);
  return {
    assetId: `sha256-${digest.toString("hex")}.${extension}`,
    header: Buffer.concat([Buffer.from(MAGIC), Buffer.of(code), length, digest]),
  };
}

async function writeNewFile(path: string, parts: readonly Uint8Array[]): Promise<void> {
  const file = await open(path, "wx", 0o600);
  try {
    for (const part of parts) await file.writeFile(part);
    await file.sync(); // else a power failure after the rename could leave an empty record
  } finally {
    await file.close();
  }
}

async function readRegularFile(path: string, maxBytes: number): Promise<Buffer> {
  // Looked at before it is opened: that alone would hang at a pipe without a writer.
  if (!(await lstat(path)).isFile()) throw new RefusedValue();
  const file = await open(path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
  try {
    const { size } = await file.stat();
    if (size > maxBytes) throw new RefusedValue();
    return await file.readFile();
  } finally {
    await file.close();
  }
}

/** Windows knows a folder by its name in any case. */
function comparable(path: string): string {
  return process.platform === "win32" ? path.toLowerCase() : path;
}
