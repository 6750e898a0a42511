/*
 * Turns an opened package into a new product asset. importProduct first settles id, title and
 * folder, then unpacks the files into a staged directory and inserts the row in the writer's
 * commit. Only afterwards does it read the asset back, record the change and order cover and
 * analysis, so these work on a stored product. The title that the package gave travels along
 * unchanged and ends up in importedFrom.
 */
import { randomUUID } from "node:crypto";
import type { Database } from "better-sqlite3";
import type { EventActor } from "../../../common/asset-events.ts";
import { showsShape } from "../../../common/format-capabilities.ts";
import { IMPORT_PLAN_CONTRACT } from "../../../common/import-contracts.ts";
import { mainEntry } from "../../../common/main-file.ts";
import { firstText } from "../../../common/product/loose-values.ts";
import {
  normalizeProductPackProperties,
  nowIso,
  PRODUCTPACK_SCHEMA,
  PRODUCTPACK_VERSION,
  type ProductPackRecord,
} from "../../../common/product/product-record.ts";
import { type ChangeServices, recordAssetChange } from "../../assets/asset-change.ts";
import { readAssetDetail } from "../../assets/asset-detail.ts";
import { enqueueAnalysis, type SchedulePreview } from "../../assets/asset-pipeline.ts";
import type { AssetServices } from "../../assets/asset-services.ts";
import { storeNewAsset } from "../../assets/unfinished-assets.ts";
import type { GenerateModelCode } from "../../db/asset-code.ts";
import type { AssetRecord } from "../../db/asset-record.ts";
import { placeNewFile } from "../../files/asset-files.ts";
import { containedPath } from "../../files/contained-path.ts";
import { type ProductPackCompatibility, validateProductPackCompatibility } from "../package/package-compatibility.ts";
import type { ProductPackContents } from "../package/package-contents.ts";
import { productPackIdentity } from "../package/package-identity.ts";
import { sanitizeFilename } from "../safe-file-name.ts";
import { type ProductPackImportRequest, titleOf } from "./import-records.ts";
import { type OpenedPack, type UnpackedFiles, unpackProductFiles } from "./unpacked-files.ts";

export interface ProductLibrary extends ChangeServices, Pick<AssetServices, "insertAsset"> {
  db: Database;
  DIRS: { downloads: string; covers: string };
  generateModelCode: GenerateModelCode;
  schedulePreview: SchedulePreview;
}

/** What is known of a product before its files are unpacked. */
interface NewProduct {
  id: string;
  title: string;
  /**
   * As the package or its file name gives it, before a number such as " (2)" is added.
   */
  originalTitle: string;
  importedAt: string;
  filename: string;
  contents: ProductPackContents;
  compatibility: ProductPackCompatibility;
}

/**
 * Limits the title's share of the folder name only; the asset keeps its whole title.
 */
const MAX_FOLDER_TITLE_LENGTH = 48;
const MAX_NUMBERED_TITLES = 999;

/** Makes a new asset of a package. A failure, or a cancellation that the check point tells of, leaves nothing of it. */
export async function importProduct(
  library: ProductLibrary,
  pack: OpenedPack,
  { filename, targetCollection }: ProductPackImportRequest,
  { actor, passCheckPoint }: { actor?: EventActor; passCheckPoint: () => Promise<void> },
): Promise<{ asset: AssetRecord; counts: UnpackedFiles["counts"] }> {
  const { db, DIRS, generateModelCode, insertAsset } = library;
  const { contents } = pack;
  // A package without a title in either its product or its manifest is called after its file.
  const originalTitle = titleOf(contents) ?? titleFromFilename(filename);
  const product: NewProduct = {
    id: randomUUID(),
    title: uniqueProductPackName(db, originalTitle),
    originalTitle,
    importedAt: nowIso(),
    filename,
    contents,
    compatibility: validateProductPackCompatibility(contents),
  };
  const { id, title, importedAt: addedAt } = product;
  // The start of the random id keeps folders apart whose titles become equal once they are
  // sanitized and cut.
  const folder = `productpack_${id.slice(0, 8)}_${sanitizeFilename(title, "product", MAX_FOLDER_TITLE_LENGTH)}`;

  const counts = await storeNewAsset(library, id, async (writer) => {
    const staged = writer.stageDirectory(containedPath(DIRS.downloads, folder));
    // The check point runs before each file, so a cancellation needn't wait for the whole package.
    const unpacked = await unpackProductFiles(pack, { productId: id, folder: staged, beforeEach: passCheckPoint });
    const properties = describeProduct(product, unpacked);
    const { sourceUrl, tags } = properties;
    const collectionId = targetCollection?.id;
    await writer.settle();
    await passCheckPoint(); // the last file may have taken long
    // Code and row are made in one synchronous callback: no other import in this process can come
    // between them.
    writer.commit(() => {
      const known = {
        id,
        code: generateModelCode(),
        name: title,
        source: "productpack",
        assetType: "product",
        addedAt,
      };
      const { files } = unpacked;
      insertAsset({ ...known, folder, sourceUrl, files, tags, properties, collectionId }, "productpack-import");
    });
    return unpacked.counts;
  });

  // Audit, event and answer all build on the asset as stored, not on the values handed to
  // insertAsset.
  const asset = readAssetDetail(db, id)!;
  const filesCount = asset.files.length;
  recordAssetChange(library, {
    actor,
    id,
    after: asset,
    sidecarsOf: [id],
    audit: "CREATE",
    pluginAudit: { operation: "IMPORT_PRODUCTPACK", metadata: { filename, filesCount, counts } },
    event: {
      type: "asset.product.imported",
      payload: { id, name: title, filesCount, counts, importContract: IMPORT_PLAN_CONTRACT },
    },
  });
  // Comes after the commit, because the file's path is worked out from the stored asset and its
  // final folder.
  orderCoverAndAnalysis(library, asset);
  return { asset, counts };
}

/**
 * Builds the properties to store. The package's own fields are spread first, so that
 * packageIdentity, importedFrom and media replace whatever it says under these names. The identity
 * is computed from the product as it came, before the new title is applied: a copy stored as "Lamp
 * (2)" is still recognized when the same package comes again.
 */
function describeProduct(
  { id, title, originalTitle, importedAt, filename, contents, compatibility }: NewProduct,
  { media }: UnpackedFiles,
): ProductPackRecord {
  const { product, manifest, checksums } = contents;
  // The manifest's word on schema and version goes before the product's; the constants stand in
  // where neither has one.
  const importedFrom = {
    filename,
    schema: firstText(manifest.schema, product.schema) ?? PRODUCTPACK_SCHEMA,
    version: firstText(manifest.version, product.version) ?? PRODUCTPACK_VERSION,
    originalTitle,
    importedAt,
    compatibility,
  };
  return normalizeProductPackProperties(
    { ...product, packageIdentity: productPackIdentity(product, checksums), importedFrom, media },
    { title, packageId: id, now: importedAt },
  );
}

function titleFromFilename(filename: string): string {
  // Takes off one extension, in any case of letters: "Lamp.ZIP" gives "Lamp", but
  // "lamp.productpack.zip" gives "lamp.productpack". A name that is nothing but the extension
  // leaves no text and gets the default.
  return filename.replace(/\.(?:productpack|zip)$/i, "").trim() || "Imported Product Package";
}

/** "Lamp", "Lamp (2)", "Lamp (3)" and so on: the first that no asset is called. */
function uniqueProductPackName(db: Database, title: string): string {
  // NOCASE ignores case for ASCII letters only: "lamp" is taken by "Lamp", while "É" and "é" count
  // as different. Deleted assets don't hold on to their names.
  const isTaken = db.prepare("SELECT 1 FROM models WHERE name = ? COLLATE NOCASE AND deleted = 0").pluck();
  if (!isTaken.get(title)) return title;
  for (let number = 2; number <= MAX_NUMBERED_TITLES; number++) {
    const numbered = `${title} (${number})`;
    if (!isTaken.get(numbered)) return numbered;
  }
  // Reached when the plain title and all numbers from 2 to 999 are taken; the time in base 36 ends
  // the search without another query.
  return `${title} (${Date.now().toString(36)})`;
}

/** Of its main file, if that is a model: a product is shown by one. */
function orderCoverAndAnalysis({ db, DIRS, schedulePreview, emitEvent }: ProductLibrary, asset: AssetRecord): void {
  const model = mainEntry(asset.files);
  // A product whose main file shows no shape, such as one of documents only, gets neither preview
  // nor analysis from here.
  if (!model || !showsShape(model.localName)) return;
  const filePath = placeNewFile(DIRS, asset, model.localName!).path;
  schedulePreview({ db, DIRS, modelId: asset.id, filePath, emitEvent });
  // The analysis is told of a 3D model although the asset itself is a product, since it is the
  // file that gets analysed.
  enqueueAnalysis({ db, DIRS, modelId: asset.id, filePath, filename: model.name, assetType: "3d_model" });
}
