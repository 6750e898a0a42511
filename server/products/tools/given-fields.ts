import { isPlainRecord, ownField, recordOrEmpty, type UnknownRecord } from "../../../common/exact-record.ts";
import { Failure } from "../../../common/failure.ts";
import { isEmpty, numberOf } from "../../../common/product/loose-values.ts";
import { type ProductVariantIssue, validateProductVariantSchema } from "../../../common/product/product-variants.ts";

type Form = "a number" | "a text" | "a text or a list" | "a list" | "a list of objects" | "an object";

const FITS: Record<Form, (value: unknown) => boolean> = {
  "a number": (value) => typeof value !== "boolean" && numberOf(value) !== undefined,
  "a text": (value) => typeof value !== "object",
  "a text or a list": (value) => !isPlainRecord(value),
  "a list": Array.isArray,
  "a list of objects": (value) => Array.isArray(value) && value.every(isPlainRecord),
  "an object": isPlainRecord,
};

/** What a product's record would leave out, or garble, when it has another form. */
const FORMS: Readonly<Record<string, Form>> = {
  price: "a number",
  stock: "a number",
  weightG: "a number",
  weight: "a number",
  dimensions: "a text",
  tags: "a text or a list",
  platformIntent: "a text or a list",
  attributes: "an object",
  variants: "a list of objects",
  listings: "a list",
  media: "a list",
  logistics: "an object",
  source: "an object",
  "logistics.weightG": "a number",
  "logistics.weight": "a number",
};

const unreadable = (field: string, form: Form) =>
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
  for (const [field, form] of Object.entries(FORMS)) {
    const [name, inside] = field.split(".") as [string, string?];
    const value = inside ? ownField(recordOrEmpty(metadata[name]), inside) : ownField(metadata, name);
    if (!isEmpty(value) && !FITS[form](value)) throw unreadable(field, form);
  }
  const issues = validateProductVariantSchema(metadata.variants).filter(({ code }) => code === "not_finite");
  if (issues.length > 0) throw invalidVariants(issues);
}
