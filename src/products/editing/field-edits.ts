import { normalizeStringArray, textOf } from "../../../common/product/loose-values.ts";
import type { ProductPackRecord } from "../../../common/product/product-record.ts";
import { parseAttributes } from "./attributes-text.ts";
import type { ProductEdit } from "./edited-part.ts";

const LOGISTICS = ["weightG", "dimensions", "shipsFrom"] as const;
const NUMBERS: readonly string[] = ["price", "stock", "weightG"];
/** A product always has these. */
const NEVER_EMPTY: readonly string[] = ["title", "platform", "sourcePlatform"];

/** What the form shows of a field. */
export function fieldText(record: ProductPackRecord, name: string): string {
  if (name === "platform") return record.platform.toLowerCase();
  if (name === "tags") return (record.tags ?? []).join(", ");
  if (name === "attributes") return record.attributes ? JSON.stringify(record.attributes, null, 2) : "";
  return textOf(isLogistics(name) ? record.logistics?.[name] : record[name]);
}

/** The change that a form asks for, from the new texts of those fields alone that were changed in it. */
export function collectEdits(record: ProductPackRecord, changed: ReadonlyMap<string, string>): ProductEdit {
  const metadata: Record<string, unknown> = {};
  const clearFields: string[] = [];
  /** The server replaces them as a whole. */
  const logistics: Record<string, unknown> = { ...record.logistics };
  for (const [name, text] of changed) {
    const value = readValue(name, text, record);
    const isCleared = value === undefined;
    if (isLogistics(name)) {
      logistics[name] = value;
      if (isCleared) clearFields.push(`logistics.${name}`);
      else metadata.logistics = logistics;
    } else {
      if (!isCleared) metadata[name] = value;
      // The server adds new attributes to the old ones, which would bring back those that were removed.
      const isReplaced = name === "attributes" && record.attributes !== undefined;
      if ((isCleared && !NEVER_EMPTY.includes(name)) || isReplaced) clearFields.push(name);
    }
  }
  if (metadata.platform) metadata.platformIntent = [metadata.platform];
  return { metadata, clearFields };
}

/** Undefined for a text that says nothing. */
function readValue(name: string, text: string, record: ProductPackRecord): unknown {
  if (name === "attributes") return attributesOf(text, record);
  if (name === "tags") {
    const tags = normalizeStringArray(text);
    return tags.length > 0 ? tags : undefined;
  }
  if (!text) return undefined;
  return NUMBERS.includes(name) ? Number(text) : text;
}

/** A value that the form can only show as text, such as a list, stays what it is unless that text was changed. */
function attributesOf(text: string, { attributes: stored = {} }: ProductPackRecord) {
  const entries = Object.entries(parseAttributes(text) ?? {}).map(([name, value]) => {
    const isUnchanged = Object.hasOwn(stored, name) && textOf(stored[name]) === value;
    return [name, isUnchanged ? stored[name] : value];
  });
  return entries.length > 0 ? Object.fromEntries(entries) : undefined;
}

function isLogistics(name: string): name is (typeof LOGISTICS)[number] {
  return (LOGISTICS as readonly string[]).includes(name);
}
