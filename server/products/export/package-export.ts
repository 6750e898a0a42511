import { createHash } from "node:crypto";
import { type FileHandle, open } from "node:fs/promises";
import type { Readable } from "node:stream";
import { ZipFile } from "yazl";
import { Failure } from "../../../common/failure.ts";
import { normalizeProductPackProperties, nowIso } from "../../../common/product/product-record.ts";
import type { AssetRecord } from "../../db/asset-record.ts";
import { type ContentChecksum, checksumBuffer, checksumsSha256Text } from "../package/package-checksums.ts";
import type { ProductAsset } from "../product-asset.ts";
import type { Attachment } from "./attachments.ts";
import { type ExportLibrary, gatherExport } from "./export-check.ts";
import { buildProductPackManifest, buildProductPackProvenance } from "./package-metadata.ts";
import { describeEntries, nameEntries } from "./packed-media.ts";

interface PackageContents {
  product: ProductAsset;
  linkedAssets: AssetRecord[];
  attachments: Attachment[];
  /** One for each attachment. */
  files: FileHandle[];
}

const attachmentsMissing = (missing: unknown) =>
  new Failure(409, "ProductPack export is blocked because one or more attachments are missing.", {
    code: "PRODUCTPACK_ATTACHMENTS_MISSING",
    missing,
  });
const attachmentsChanged = () =>
  new Failure(409, "ProductPack export is blocked because an attachment changed before export.", {
    code: "PRODUCTPACK_ATTACHMENTS_CHANGED",
  });

/**
 * The package of a product, written while it is read. All its files are open before it begins: whatever happens to them
 * then, it will be whole. Should a disk fail all the same, the package fails where it is.
 */
export async function exportProductPack(library: ExportLibrary, product: ProductAsset): Promise<Readable> {
  const { links, attachments, missing } = await gatherExport(library, product);
  if (missing.length > 0) throw attachmentsMissing(missing);
  const files = await openFiles(attachments);

  const zip = new ZipFile();
  const output = zip.outputStream as Readable;
  output.once("close", () => void closeFiles(files)); // also when nobody wants the rest
  const linkedAssets = links.flatMap(({ asset }) => asset ?? []);
  writePackage(zip, { product, linkedAssets, attachments, files }).catch((error) => output.destroy(error));
  return output;
}

async function openFiles(attachments: readonly Attachment[]): Promise<FileHandle[]> {
  const files: FileHandle[] = [];
  for (const { filePath } of attachments) {
    const file = await open(filePath!).catch(() => null);
    if (file) files.push(file);
    if ((await file?.stat())?.isFile()) continue;
    await closeFiles(files);
    throw attachmentsChanged();
  }
  return files;
}

async function closeFiles(files: readonly FileHandle[]): Promise<void> {
  await Promise.allSettled(files.map((file) => file.close()));
}

async function writePackage(
  zip: ZipFile,
  { product, linkedAssets, attachments, files }: PackageContents,
): Promise<void> {
  const entryNames = nameEntries(attachments);
  const checksums: Record<string, ContentChecksum> = {};
  for (const [index, entryName] of entryNames.entries()) {
    checksums[entryName] = await addFile(zip, entryName, files[index]!, attachments[index]!.bytes);
  }

  const now = nowIso();
  const media = describeEntries(product, attachments, entryNames).map((item, index) => {
    const entryName = entryNames[index];
    return entryName ? { ...item, checksum: checksums[entryName] } : item;
  });
  const summaries = linkedAssets.map(({ id, name, assetType, source, sourceUrl }) => {
    return { id, name, assetType, source, sourceUrl };
  });
  const record = normalizeProductPackProperties(product.properties, {
    now,
    metadata: { media, linkedAssets: summaries },
  });
  const manifest = buildProductPackManifest(product, record, { createdAt: now, linkedAssetCount: linkedAssets.length });
  const edges = linkedAssets.map(({ id }) => ({ target_asset_id: id }));
  const metadata = {
    "manifest.json": toJson(manifest),
    "product.json": toJson(record),
    "provenance.json": toJson(buildProductPackProvenance(product, record, now)),
    "source/extracted.json": toJson({ model: product, linkedAssets: summaries, edges }),
    "exports/.keep": "",
  };
  for (const [name, text] of Object.entries(metadata)) checksums[name] = addText(zip, name, text);
  addText(zip, "checksums.sha256", checksumsSha256Text(checksums));
  addText(zip, "checksums.json", toJson({ algorithm: "sha256", generatedAt: nowIso(), files: checksums }));
  zip.end();
}

/** Higher ones can shrink a blank picture more than a thousand times, which no import of a package accepts. */
const COMPRESSION_LEVEL = 3;

/** Reads the file when its turn has come, and answers what was read. */
function addFile(zip: ZipFile, entryName: string, file: FileHandle, bytes: number): Promise<ContentChecksum> {
  return new Promise((resolve, reject) => {
    zip.addReadStreamLazy(entryName, { compressionLevel: bytes > 0 ? COMPRESSION_LEVEL : 0 }, (begin) => {
      const hash = createHash("sha256");
      const content = file.createReadStream();
      content.on("data", (piece) => hash.update(piece));
      content.on("end", () => resolve({ sha256: hash.digest("hex"), bytes: content.bytesRead }));
      content.on("error", reject);
      begin(null, content);
    });
  });
}

function addText(zip: ZipFile, entryName: string, text: string): ContentChecksum {
  const content = Buffer.from(text);
  zip.addBuffer(content, entryName, { compress: content.length > 0 });
  return { sha256: checksumBuffer(content), bytes: content.length };
}

function toJson(value: unknown): string {
  return JSON.stringify(value, null, 2);
}
