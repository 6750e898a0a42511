import type { Database } from "better-sqlite3";
import type { AssetRecord } from "../../db/asset-record.ts";
import { type ProductAsset, type ProductLink, readProductLinks } from "../product-asset.ts";
import { sanitizeFilename } from "../safe-file-name.ts";
import { type Attachment, listAttachments } from "./attachments.ts";

export interface ExportLibrary {
  db: Database;
  DIRS: { downloads: string };
}

/** Something without which a package would be incomplete. */
interface MissingItem {
  relation: "package" | "linked_asset";
  assetId: string;
  assetName: string;
  /** Null when the whole asset is missing. */
  fileName: string | null;
  reason: "source_missing" | "asset_missing";
}

/** What goes into a product's package, and what is missing for it. */
interface ExportContents {
  links: ProductLink[];
  /** Those of the product itself, then those of the linked assets. */
  attachments: Attachment[];
  missing: MissingItem[];
}

const MAX_NAME_LENGTH = 240;
const MAX_STEM_LENGTH = 80;

/** Whether a product can be exported, and how much that will be. */
export async function productPackExportIntegrity(library: ExportLibrary, product: ProductAsset) {
  const { links, attachments, missing } = await gatherExport(library, product);
  return {
    ready: missing.length === 0,
    missing,
    linkedAssetCount: links.length,
    declaredFileCount: attachments.length,
    totalBytes: attachments.reduce((sum, { bytes }) => sum + bytes, 0),
    suggestedFilename: packageFilename(product),
  };
}

export async function gatherExport({ db, DIRS }: ExportLibrary, product: ProductAsset): Promise<ExportContents> {
  const links = readProductLinks(db, product.id);
  const attachments: Attachment[] = [];
  const missing: MissingItem[] = [];
  await gather("package", product);
  for (const { assetId, asset } of links) {
    if (asset) {
      await gather("linked_asset", asset);
    } else {
      const reason = "asset_missing";
      missing.push({ relation: "linked_asset", assetId, assetName: "Linked asset", fileName: null, reason });
    }
  }
  return { links, attachments, missing };

  async function gather(relation: MissingItem["relation"], asset: AssetRecord): Promise<void> {
    const files = await listAttachments(DIRS, asset);
    attachments.push(...files);
    for (const { name } of files.filter(({ filePath }) => filePath === null)) {
      const fileName = name.slice(0, MAX_NAME_LENGTH);
      missing.push({ relation, assetId: asset.id, assetName: asset.name, fileName, reason: "source_missing" });
    }
  }
}

/** In characters that every header and volume takes. */
export function packageFilename({ id, name, properties: { sku, title } }: ProductAsset): string {
  const words = (sku || title || name).replace(/[/\\]/g, "_"); // a slash parts no folders here: "Vase 1/2"
  const stem = sanitizeFilename(words, `product_${id.slice(0, 8)}`)
    .replace(/[^\x20-\x7e]/g, "_")
    .slice(0, MAX_STEM_LENGTH);
  return `${stem}.productpack`;
}
