import type { ProductPackRecord } from "../../../common/product/product-record.ts";
import { el } from "../../shell/element.ts";
import { type TextKey, translate, translateKey } from "../../shell/i18n.ts";
import { icon } from "../../shell/icon-element.ts";
import { showToast } from "../../shell/toast.ts";
import { platformText } from "../platform-text.ts";
import { describeAttributesProblem } from "./attributes-text.ts";
import type { EditedPart, TakenEdit } from "./edited-part.ts";
import { collectEdits, fieldText } from "./field-edits.ts";

type FieldInput = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

interface Field {
  name: string;
  /** A text that isn't translated is its own key. */
  label: TextKey | "SKU";
  type?: "text" | "number" | "url" | "platform";
  /** A field of several lines. */
  rows?: number;
  isWide?: boolean;
}

const GROUPS: readonly { title: TextKey; fields: readonly Field[] }[] = [
  {
    title: "productPreview.edit.group.basic",
    fields: [
      { name: "title", label: "productPreview.edit.field.title" },
      { name: "sku", label: "SKU" },
      { name: "platform", label: "productPreview.edit.field.platform", type: "platform" },
      { name: "brand", label: "productPreview.edit.field.brand" },
      { name: "shopName", label: "productPreview.edit.field.shopName" },
      { name: "category", label: "productPreview.edit.field.category" },
      { name: "price", label: "productPreview.edit.field.price", type: "number" },
      { name: "currency", label: "productPreview.edit.field.currency" },
      { name: "stock", label: "productPreview.edit.field.stock", type: "number" },
      { name: "sourcePlatform", label: "productPreview.edit.field.sourcePlatform" },
      { name: "sourceUrl", label: "productPreview.edit.field.sourceUrl", type: "url", isWide: true },
    ],
  },
  {
    title: "productPreview.edit.group.copy",
    fields: [{ name: "description", label: "productPreview.edit.field.description", rows: 5 }],
  },
  {
    title: "productPreview.edit.group.attributes",
    fields: [
      { name: "tags", label: "productPreview.edit.field.tags", isWide: true },
      { name: "attributes", label: "productPreview.edit.field.attributes", rows: 4 },
    ],
  },
  {
    title: "productPreview.edit.group.logistics",
    fields: [
      { name: "weightG", label: "productPreview.edit.field.weight", type: "number" },
      { name: "dimensions", label: "productPreview.edit.field.dimensions" },
      { name: "shipsFrom", label: "productPreview.edit.field.shipsFrom" },
    ],
  },
];

const PLATFORMS = ["manual", "generic", "shopify", "etsy", "ebay", "amazon", "tiktok", "shopee", "temu", "other"];

/** The fields of a product to edit. */
export function createFieldForm(saveButton: HTMLElement, onChange: () => void) {
  const inputs = new Map<string, FieldInput>();
  let record: ProductPackRecord;
  const title = el("h3", { className: "title" }, translate("productPreview.editTitle"));
  const root = el(
    "section",
    { className: "product-form" },
    el("div", { className: "row" }, title, saveButton),
    ...GROUPS.map(createGroup),
  );
  root.addEventListener("input", onChange);
  /** What the fields held when they were last shown or saved. */
  let storedTexts = readTexts();
  const part: EditedPart = { isDirty: () => changedTexts().size > 0, takeEdit };
  return { root, part, show, inputOf: (name: string) => inputs.get(name) ?? null };

  /** What is being edited keeps what was typed. */
  function show(shown: ProductPackRecord): void {
    const isEdited = part.isDirty();
    record = shown;
    if (isEdited) return;
    showPlatforms(inputs.get("platform") as HTMLSelectElement, fieldText(record, "platform"));
    for (const [name, input] of inputs) input.value = fieldText(record, name);
    storedTexts = readTexts();
  }

  function takeEdit(): TakenEdit | null {
    if (findProblem()) return null;
    const sent = readTexts();
    return { ...collectEdits(record, changedTexts()), settle: () => (storedTexts = sent) };
  }

  /** Shows the user the first field that can't be saved like that. */
  function findProblem(): boolean {
    // Such as "12,5" for a price, which the field hides from us: it would count as emptied.
    const unreadable = [...inputs.values()].find(({ validity }) => validity.badInput);
    if (unreadable) return !unreadable.reportValidity();
    if (!textOf("title")) return refuse("title", translate("productPreview.titleRequired"));
    const problem = describeAttributesProblem(textOf("attributes"));
    return problem !== "" && refuse("attributes", problem);
  }

  function refuse(name: string, reason: string): true {
    showToast(reason, "error");
    inputs.get(name)!.focus();
    return true;
  }

  function changedTexts(): Map<string, string> {
    return new Map([...readTexts()].filter(([name, text]) => text !== storedTexts.get(name)));
  }

  function readTexts(): Map<string, string> {
    return new Map([...inputs.keys()].map((name) => [name, textOf(name)]));
  }

  function textOf(name: string): string {
    return inputs.get(name)!.value.trim();
  }

  function createGroup({ title, fields }: (typeof GROUPS)[number]): HTMLElement {
    const labels = fields.map((field) => {
      const input = createInput(field);
      inputs.set(field.name, input);
      const box =
        field.type === "platform" ? el("span", { className: "select boxed" }, input, icon("chevron-down", 14)) : input;
      return el(
        "label",
        { className: field.rows || field.isWide ? "whole" : "" },
        el("span", {}, translateKey(field.label)),
        box,
      );
    });
    return el(
      "fieldset",
      {},
      el("legend", { className: "sec-label" }, translateKey(title)),
      el("div", { className: "form-grid" }, ...labels),
    );
  }
}

function createInput({ name, type = "text", rows }: Field): FieldInput {
  const attributes = { "data-product-field": name };
  if (type === "platform") return el("select", attributes);
  if (rows) return el("textarea", { ...attributes, className: "field", rows });
  const number = type === "number" ? { min: "0", step: "any" } : {};
  return el("input", { ...attributes, className: "field", type, autocomplete: "off", ...number });
}

/** A product may be made for a platform that isn't offered here; it keeps that until another is chosen. */
function showPlatforms(select: HTMLSelectElement, current: string): void {
  const platforms = PLATFORMS.includes(current) ? PLATFORMS : [...PLATFORMS, current];
  select.replaceChildren(...platforms.map((id) => el("option", { value: id }, platformText(id))));
}
