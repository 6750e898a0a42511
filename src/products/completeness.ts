import { type TextKey, translateKey } from "../shell/i18n.ts";
import { countPictures, countRole, type Product } from "./product.ts";

/** Something that a product lacks. The action names the field, or the kind of picture, that would mend it. */
export interface MissingItem {
  label: string;
  action: string;
}

export const WANTED_PICTURES = 5;

interface Check {
  /** A text that isn't translated is its own key. */
  label: TextKey | "SKU";
  action: string;
  isMet: (product: Product) => boolean;
}

/** Whatever sells, on any channel. All count alike. */
const CHECKS: readonly Check[] = [
  field("productPreview.edit.field.title", "title"),
  field("productPreview.edit.field.description", "description"),
  field("SKU", "sku"),
  field("productPreview.edit.field.brand", "brand"),
  field("productPreview.edit.field.category", "category"),
  field("productPreview.edit.field.price", "price"),
  field("productPreview.edit.field.currency", "currency"),
  field("productPreview.edit.field.stock", "stock"),
  {
    label: "productPreview.role.mainImage",
    action: "main_image",
    isMet: (product) => countRole(product, "main_image") > 0,
  },
  {
    label: "productPreview.oneLook.imageCount",
    action: "image_count",
    isMet: (product) => countPictures(product) >= WANTED_PICTURES,
  },
  {
    label: "productPreview.role.detailImage",
    action: "image_count",
    isMet: (product) => countRole(product, "detail_image") > 0,
  },
  {
    label: "productPreview.role.sizeChart",
    action: "image_count",
    isMet: (product) => countRole(product, "size_chart") > 0,
  },
  logistics("productPreview.edit.field.weight", "weightG"),
  logistics("productPreview.edit.field.dimensions", "dimensions"),
  logistics("productPreview.edit.field.shipsFrom", "shipsFrom"),
];

export function checkCompleteness(product: Product): { percent: number; missing: MissingItem[] } {
  const unmet = CHECKS.filter(({ isMet }) => !isMet(product));
  return {
    percent: Math.round((1 - unmet.length / CHECKS.length) * 100),
    missing: unmet.map(({ label, action }) => ({ label: translateKey(label), action })),
  };
}

/** The record holds no field that says nothing. */
function field(label: Check["label"], action: string): Check {
  return { label, action, isMet: ({ record }) => record[action] !== undefined };
}

function logistics(label: TextKey, name: "weightG" | "dimensions" | "shipsFrom"): Check {
  return { label, action: "logistics", isMet: ({ record }) => record.logistics?.[name] !== undefined };
}
