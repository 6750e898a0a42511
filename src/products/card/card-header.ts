/*
 * Builds the header of a product's card once and afterwards changes its texts in place. `show`
 * fills in title, SKU and completeness from a product, while `showUnsaved` switches the badge
 * independently of it.
 */
import { el } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { checkCompleteness } from "../completeness.ts";
import type { Product } from "../product.ts";

/** Which product it is, and how much of it is there. */
export function createCardHeader(exportButton: HTMLElement) {
  const title = el("h3", { className: "title cut", dir: "auto" });
  const sku = el("p", { className: "hint cut" });
  const completeness = el("p", { className: "hint num" });
  // Stays in the page even when empty, since screen readers announce a change of text inside a
  // status element.
  const unsaved = el("span", { role: "status", className: "hint tone-warn" });
  const root = el(
    "header",
    { className: "product-header" },
    el("div", { className: "row" }, title, unsaved),
    sku,
    el("div", { className: "row" }, completeness, exportButton),
  );
  return { root, show, showUnsaved };

  function show(product: Product): void {
    const { record } = product;
    const { percent, missing } = checkCompleteness(product);
    title.textContent = record.title;
    title.title = record.title;
    // An empty SKU drops out together with its separator: "SKU A-1 · ProductPack v1" becomes
    // "ProductPack v1".
    sku.textContent = [record.sku && `SKU ${record.sku}`, "ProductPack v1"].filter(Boolean).join(" · ");
    const texts = [translate("productPreview.header.completeness", percent)];
    if (missing.length > 0) texts.push(translate("productPreview.header.missing", missing.length));
    completeness.textContent = texts.join(" · ");
  }

  function showUnsaved(isUnsaved: boolean): void {
    unsaved.textContent = isUnsaved ? translate("productPreview.unsavedBadge") : "";
  }
}
