import { textOf } from "../../../common/product/loose-values.ts";
import type { ProductPackRecord } from "../../../common/product/product-record.ts";
import type { ProductVariant } from "../../../common/product/product-variants.ts";
import { el } from "../../shell/element.ts";
import { type TextKey, translate, translateKey } from "../../shell/i18n.ts";
import { icon } from "../../shell/icon-element.ts";
import { createVirtualList } from "../../shell/lists/virtual-list.ts";
import { type Product, picturesOf } from "../product.ts";
import type { EditedPart, TakenEdit } from "./edited-part.ts";

interface Row {
  key: string;
  variant: ProductVariant;
}

/** A text that isn't translated is its own key. */
const FIELDS: readonly { name: string; label: TextKey | "SKU"; isNumber?: boolean }[] = [
  { name: "title", label: "productPreview.variant.title" },
  { name: "sku", label: "SKU" },
  { name: "price", label: "productPreview.edit.field.price", isNumber: true },
  { name: "stock", label: "productPreview.edit.field.stock", isNumber: true },
  { name: "image", label: "productPreview.variant.image" },
];
const IMAGE_NAMES_ID = "_qv-variant-images";

/**
 * The variants of a product to edit, however many there are. The list is the truth: inputs write into it, and what they
 * show is never read back, since most of them don't exist.
 */
export function createVariantMatrix(saveButton: HTMLElement, onChange: () => void) {
  const box = el("div");
  const scroller = el("div", { className: "variant-rows scroll" }, box);
  const empty = el("p", { className: "hint" }, translate("productPreview.variant.empty"));
  const imageNames = el("datalist", { id: IMAGE_NAMES_ID });
  const add = el(
    "button",
    { type: "button", className: "btn btn-quiet btn-small", "data-repeated": true },
    translate("productPreview.variant.add"),
  );
  const title = el("h3", { className: "title" }, translate("productPreview.variant.titleLabel"));
  const hint = el("p", { className: "hint" }, translate("productPreview.variant.hint"));
  const head = el("div", { className: "row" }, title, saveButton);
  const root = el("section", { className: "variant-matrix" }, head, hint, scroller, empty, add, imageNames);

  let rows: Row[] = [];
  let lastKey = 0;
  /** Counts the changes, so that those made during a save stay unsaved. */
  let revision = 0;
  let savedRevision = 0;
  const list = createVirtualList<Row>({
    root: box,
    scroller,
    keyOf: ({ key }) => key,
    stampOf: (row) => String(rows.indexOf(row)),
    draw: drawRow,
  });
  add.addEventListener("click", addRow);
  const part: EditedPart = { isDirty: () => revision !== savedRevision, takeEdit };
  return { root, part, show, offerImages, reveal, stop: list.stop };

  function show({ variants = [] }: ProductPackRecord): void {
    if (part.isDirty()) return;
    rows = variants.map(toRow);
    showRows();
  }

  function offerImages(product: Product): void {
    const names = new Set(picturesOf(product).map(({ file }) => file.localName || file.name));
    imageNames.replaceChildren(...[...names].map((value) => el("option", { value })));
  }

  /** The field of the variant at that place or, if the list has changed since, of the one with that SKU. */
  function reveal({ index, sku, field }: { index: number; sku: string; field: string }): HTMLElement | null {
    const hasSku = (row?: Row) => row && (!sku || textOf(row.variant.sku) === sku);
    const row = hasSku(rows[index]) ? rows[index] : sku ? rows.find(hasSku) : undefined;
    return (row && list.reveal(row.key)?.querySelector<HTMLElement>(`[data-variant-field="${field}"]`)) ?? null;
  }

  function takeEdit(): TakenEdit {
    // Rows that were never filled in go first: what the server says of a variant names its place in the list.
    rows = rows.filter(({ variant }) => Object.keys(variant).length > 0);
    showRows();
    const sent = revision;
    const variants = rows.map(({ variant }) => ({ ...variant })); // what is typed from now on is no part of it
    return { metadata: { variants }, settle: () => (savedRevision = sent) };
  }

  function addRow(): void {
    const row = toRow({});
    rows = [...rows, row];
    noteChange();
    list.reveal(row.key)?.querySelector("input")?.focus();
  }

  function removeRow(row: Row): void {
    rows = rows.filter((other) => other !== row);
    noteChange();
  }

  function noteChange(): void {
    revision += 1;
    showRows();
    onChange();
  }

  function showRows(): void {
    empty.hidden = rows.length > 0;
    list.show(rows);
  }

  function toRow(variant: ProductVariant): Row {
    lastKey += 1;
    return { key: String(lastKey), variant: { ...variant } };
  }

  function drawRow(row: Row): HTMLElement {
    const name = translate("productPreview.variant.row", rows.indexOf(row) + 1);
    const removeTitle = translate("productPreview.variant.remove");
    const remove = el("button", { type: "button", className: "icon-btn", title: removeTitle }, icon("x", 14));
    remove.ariaLabel = `${removeTitle}: ${name}`;
    remove.addEventListener("click", () => removeRow(row));
    const inputs = FIELDS.map(({ name, label, isNumber }) => {
      const input = el("input", {
        "data-variant-field": name,
        className: "field",
        ...(isNumber ? { type: "number", min: "0", step: "any" } : {}),
        autocomplete: "off",
        value: textOf(row.variant[name]),
      });
      if (name === "image") input.setAttribute("list", IMAGE_NAMES_ID);
      input.addEventListener("input", () => {
        // Such a field hides half a number, such as "-": the price would be lost without a word, so the server refuses it.
        setField(row.variant, name, input.validity.badInput ? "-" : input.value.trim(), isNumber);
        revision += 1;
        onChange();
      });
      return el("label", {}, el("span", {}, translateKey(label)), input);
    });
    return el(
      "fieldset",
      { className: "variant" },
      el("legend", { className: "visually-hidden" }, name),
      el("div", { className: "row" }, el("b", { className: "num", "aria-hidden": true }, name), remove),
      el("div", { className: "form-grid" }, ...inputs),
    );
  }
}

/** What is no number stays the text that it is, for the server to refuse. */
function setField(variant: ProductVariant, name: string, text: string, isNumber = false): void {
  if (!text) delete variant[name];
  else variant[name] = isNumber && Number.isFinite(Number(text)) ? Number(text) : text;
}
