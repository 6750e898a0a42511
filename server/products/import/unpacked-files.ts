import { join } from "node:path";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { recordOrEmpty, type UnknownRecord } from "../../../common/exact-record.ts";
import { assetKindFromName, type ProductFileKind } from "../../../common/product/file-kinds.ts";
import { firstText, listOf, textOf } from "../../../common/product/loose-values.ts";
import { guessMediaRole } from "../../../common/product/product-media.ts";
import { createDistinctNames } from "../../files/free-name.ts";
import type { ProductPackContents } from "../package/package-contents.ts";
import { createProductPackExtractor } from "../package/package-reader.ts";
import { sanitizeFilename } from "../safe-file-name.ts";

/** A package on the disk that has been looked into. */
export interface OpenedPack {
  filePath: string;
  contents: ProductPackContents;
}

/** The files of a package once they lie in the library, in the package's order. */
export interface UnpackedFiles {
  files: AssetFileEntry[];
  /** A media item for each file, then those of the package that describe none. */
  media: UnknownRecord[];
  counts: Record<"images" | "videos" | "documents" | "raw", number>;
}

const COUNTED_AS: Partial<Record<ProductFileKind, keyof UnpackedFiles["counts"]>> = {
  image: "images",
  video: "videos",
  document: "documents",
  spreadsheet: "documents",
};

/** Writes the files of a package into the new folder of its product. */
export async function unpackProductFiles(
  { filePath, contents: { assets, product } }: OpenedPack,
  { productId, folder, beforeEach }: { productId: string; folder: string; beforeEach: () => Promise<void> },
): Promise<UnpackedFiles> {
  const given = listOf(product.media).map((item) => (typeof item === "string" ? { path: item } : recordOrEmpty(item)));
  const itemOf = new Map(given.toReversed().map((item) => [entryNameOf(item), item])); // the first of a name stays
  const extract = createProductPackExtractor(filePath);
  const nameFile = createDistinctNames();

  const files: AssetFileEntry[] = [];
  const media: UnknownRecord[] = [];
  const counts = { images: 0, videos: 0, documents: 0, raw: 0 };
  for (const asset of assets) {
    await beforeEach();
    const item = itemOf.get(asset.name) ?? {};
    const name = sanitizeFilename(firstText(item.name) ?? asset.name, `asset_${files.length + 1}.bin`);
    const localName = nameFile(name);
    const checksum = await extract(asset, join(folder, localName));
    const role = guessMediaRole({ role: item.role, name }, counts.images);
    files.push({ name, downloaded: true, localName, size: checksum.bytes, url: null, role, checksum });
    media.push({ role, ...item, ...ownerOf(item, productId), path: asset.name, name, localName, checksum });
    const kind = assetKindFromName(firstText(item.localName, item.name) ?? asset.name);
    counts[COUNTED_AS[kind] ?? "raw"]++;
  }
  const entryNames = new Set(assets.map(({ name }) => name));
  return { files, media: [...media, ...given.filter((item) => !entryNames.has(entryNameOf(item)))], counts };
}

/** The file may have come from an asset that was linked to the product. */
function ownerOf({ assetId }: UnknownRecord, productId: string): UnknownRecord {
  return { assetId: productId, ...(assetId && assetId !== productId ? { originalAssetId: assetId } : {}) };
}

function entryNameOf({ path }: UnknownRecord): string {
  return textOf(path).replaceAll("\\", "/");
}
