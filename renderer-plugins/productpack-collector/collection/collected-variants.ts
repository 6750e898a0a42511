import { isPlainRecord } from "../../../common/exact-record.ts";
import { normalizeVariants, type ProductVariant } from "../../../common/product/product-variants.ts";
import { attributesOf, parseProductPrice } from "../readers/product-object-reader.ts";
import { numberOf } from "../readers/shop-values.ts";
import { type DataRecord, firstSet } from "../text/decoded-data.ts";

/**
 * The variants of a shop in the form in which the library stores them: it refuses a whole product for a price that is a
 * record, for half a piece in stock, and for a SKU that comes twice.
 */
export function describeVariants(found: unknown): ProductVariant[] {
  const variants = Array.isArray(found) ? found.filter(isPlainRecord) : [];
  const skus = new Set<string>();
  return normalizeVariants(variants.map(withPlainValues)).map(({ sku, ...variant }) => {
    const isNew = sku !== undefined && !skus.has(sku.toLocaleLowerCase());
    if (isNew) skus.add(sku.toLocaleLowerCase());
    return isNew ? { sku, ...variant } : variant;
  });
}

function withPlainValues({ inventoryQuantity, inventory_quantity, ...variant }: DataRecord): DataRecord {
  const { price } = parseProductPrice(variant);
  const stock = numberOf(variant.stock ?? inventoryQuantity ?? inventory_quantity);
  return {
    ...variant,
    price: price !== undefined && price >= 0 ? price : undefined,
    stock: stock !== undefined && stock >= 0 && Number.isInteger(stock) ? stock : undefined,
    image: addressOf(variant.image),
    attributes: attributesOf(variant.attributes),
  };
}

/** Some shops describe the picture, where others only say where it is. */
function addressOf(image: unknown): unknown {
  const first = Array.isArray(image) ? image[0] : image;
  return isPlainRecord(first) ? firstSet(first.src, first.url) : first;
}
