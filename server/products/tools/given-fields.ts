import { isPlainRecord, ownField, recordOrEmpty, type UnknownRecord } from "../../../common/exact-record.ts";
import { Failure } from "../../../common/failure.ts";
import { isEmpty, numberOf } from "../../../common/product/loose-values.ts";
import { type ProductVariantIssue, validateProductVariantSchema } from "../../../common/product/product-variants.ts";

/** What a product's record would leave out, or garble, when it has another form. */
const FORMS = [
  {
    form: "a number",
    fits: (value: unknown) => typeof value !== "boolean" && numberOf(value) !== undefined,
    fields: ["price", "stock", "weightG", "weight", "logistics.weightG", "logistics.weight"],
  },
  {
    form: "a text",
    fits: (value: unknown) => typeof value !== "object",
    fields: [
      ...["title", "description", "sku", "parentSku", "brand", "category", "shopName", "sourceUrl"],
      ...["currency", "stockStatus", "variants.title", "variants.sku", "variants.image"],
      ...["dimensions", "shipsFrom", "packageSize", "shippingClass"].flatMap((name) => [name, `logistics.${name}`]),
    ],
  },
  {
    form: "a text or a list",
    fits: (value: unknown) => !isPlainRecord(value),
    fields: ["tags", "platformIntent"],
  },
  { form: "a list", fits: Array.isArray, fields: ["listings", "media"] },
  {
    form: "a list of objects",
    fits: (value: unknown) => Array.isArray(value) && value.every(isPlainRecord),
    fields: ["variants"],
  },
  { form: "an object", fits: isPlainRecord, fields: ["attributes", "logistics", "source", "variants.attributes"] },
] as const;

const unreadable = (field: string, form: string) =>
  new Failure(400, `${field} must be ${form}.`, { code: "PRODUCTPACK_FIELD_INVALID", detail: { field } });
export const invalidVariants = (issues: readonly ProductVariantIssue[]) =>
  new Failure(400, "ProductPack variants failed validation.", {
    code: "PRODUCTPACK_VARIANTS_INVALID",
    detail: { issues },
  });

/**
 * Refuses fields that can't be read as what they are, such as the price "44,50 €": the record leaves them out, which
 * would take away what is stored. An empty one is meant to do that.
 */
export function requireReadableFields(metadata: UnknownRecord): void {
  for (const { form, fits, fields } of FORMS) {
    for (const field of fields) {
      if (!valuesOf(metadata, field).every((value) => isEmpty(value) || fits(value))) throw unreadable(field, form);
    }
  }
  const issues = validateProductVariantSchema(metadata.variants).filter(({ code }) => code === "not_finite");
  if (issues.length > 0) throw invalidVariants(issues);
}

/** A field inside a list has a value for each member. */
function valuesOf(metadata: UnknownRecord, field: string): unknown[] {
  const [name, inside] = field.split(".") as [string, string?];
  const value = ownField(metadata, name);
  if (!inside) return [value];
  return (Array.isArray(value) ? value : [value]).map((owner) => ownField(recordOrEmpty(owner), inside));
}
