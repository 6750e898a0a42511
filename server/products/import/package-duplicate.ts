import type { Database } from "better-sqlite3";
import { recordOrEmpty } from "../../../common/exact-record.ts";
import { textOf } from "../../../common/product/loose-values.ts";
import { readAssetDetail } from "../../assets/asset-detail.ts";
import type { ProductPackContents } from "../package/package-contents.ts";
import {
  compareProductPackIdentityFields,
  modelProductPackChecksums,
  type ProductPackDifference,
  productPackIdentity,
} from "../package/package-identity.ts";
import { PRODUCTPACK_IMPORT_ITEM_KEY } from "./import-records.ts";

/** A product of the library that a package seems to hold. */
interface ProductPackDuplicate {
  id: string;
  /** "exact" when all is the same, the files included. */
  matchType: "exact" | "candidate";
  /** What a candidate has in common with the package. */
  matchedBy: ("sourceUrl" | "sku")[];
  differences: ProductPackDifference[];
}

/** What is compared of a product. */
interface KnownProduct {
  id: string;
  title: string | null;
  sourceUrl: string | null;
  sku: string | null;
  /** That of the package which it came in. */
  identity: string | null;
}

const MAX_ADDRESS_LENGTH = 2000;

/** The oldest product that is the same as that of the package, else the oldest with its address or its SKU. */
export function findProductPackDuplicate(db: Database, pack: ProductPackContents): ProductPackDuplicate | null {
  const products = listProducts(db);
  const same = products.find(createIdentityTest(db, pack));
  if (same) return describe(same, "exact", []);

  const sourceUrl = textOf(pack.product.sourceUrl).slice(0, MAX_ADDRESS_LENGTH);
  const sku = textOf(pack.product.sku).toLowerCase();
  for (const product of products) {
    const matchedBy: ProductPackDuplicate["matchedBy"] = [];
    if (sourceUrl && textOf(product.sourceUrl) === sourceUrl) matchedBy.push("sourceUrl");
    if (sku && textOf(product.sku).toLowerCase() === sku) matchedBy.push("sku");
    if (matchedBy.length > 0) return describe(product, "candidate", matchedBy);
  }
  return null;

  function describe(
    { id }: KnownProduct,
    matchType: ProductPackDuplicate["matchType"],
    matchedBy: ProductPackDuplicate["matchedBy"],
  ): ProductPackDuplicate {
    const { properties } = readAssetDetail(db, id)!;
    return {
      id,
      matchType,
      matchedBy,
      differences: compareProductPackIdentityFields(recordOrEmpty(properties), pack.product),
    };
  }
}

/** Whether the product that is there takes the package's place. Without a word from the user, only the same one does. */
export function reusesDuplicate(duplicateDecisions: unknown, { matchType }: ProductPackDuplicate): boolean {
  const decision = recordOrEmpty(duplicateDecisions)[PRODUCTPACK_IMPORT_ITEM_KEY];
  if (decision === "keep_both" || decision === "reuse_existing") return decision === "reuse_existing";
  return matchType === "exact";
}

/** Records may be large: the database picks out the few fields. */
function listProducts(db: Database): KnownProduct[] {
  return db
    .prepare<[], KnownProduct>(`
      SELECT id, coalesce(record ->> '$.title', name) AS title,
        coalesce(nullif(trim(sourceUrl), ''), record ->> '$.sourceUrl') AS sourceUrl,
        record ->> '$.sku' AS sku, record ->> '$.packageIdentity' AS identity
      FROM (
        SELECT *, iif(json_valid(properties_json), properties_json, '{}') AS record FROM models
        WHERE assetType = 'product' AND deleted = 0
      )
      ORDER BY addedAt
    `)
    .all();
}

function createIdentityTest(db: Database, { product, checksums, assets }: ProductPackContents) {
  // Files without a digest could be any.
  if (assets.some(({ expectedSha256 }) => !expectedSha256)) return () => false;
  const wanted = productPackIdentity(product, checksums);
  return ({ id, title, identity }: KnownProduct): boolean => {
    if (identity) return identity === wanted;
    if (title !== product.title) return false; // nor can the rest be the same, which takes long to find out
    const known = readAssetDetail(db, id)!;
    return productPackIdentity(known.properties, modelProductPackChecksums(known)) === wanted;
  };
}
