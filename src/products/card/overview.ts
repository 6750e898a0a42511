/*
 * Draws the product at a glance: the completeness score, the blocks, the texts to copy and the
 * description. Plain data is prepared first, by overviewBlocks and copyRows, and then turned into
 * elements. Nothing is kept between calls: show rebuilds everything inside the same root. The one
 * way back to the caller is onFix, which gets the action of the first missing item of a block.
 */
import { textOf } from "../../../common/product/loose-values.ts";
import { el } from "../../shell/element.ts";
import { type TextKey, translate, translateKey } from "../../shell/i18n.ts";
import { checkCompleteness } from "../completeness.ts";
import type { Product } from "../product.ts";
import { createCopyButton } from "./copy-button.ts";
import { type OverviewBlock, overviewBlocks } from "./overview-blocks.ts";
import { describeLogistics, describePrice, describeVariants } from "./record-texts.ts";
import { shortLinkText, webAddressOf } from "./web-address.ts";

/** A text of the product that can be copied, as into a shop's form. */
interface CopyRow {
  label: TextKey;
  /** Rows without one are left out. */
  text: string | undefined;
  link?: URL | null;
}

/** What a product has and what it lacks, with its texts to copy. */
export function createOverview(onFix: (action: string) => void) {
  const root = el("div", { className: "product-overview" });
  return { root, show };

  function show(product: Product): void {
    // The describe functions return an empty text when the record says nothing, and this filter
    // drops their rows as well as those with undefined.
    const rows = copyRows(product).filter(({ text }) => text);
    root.replaceChildren(
      scoreLine(product),
      ...overviewBlocks(product).map((block) => blockElement(block, onFix)),
      el("section", { className: "copy-rows" }, ...rows.map(copyRowElement)),
      ...descriptionSection(product),
    );
  }
}

function scoreLine(product: Product): HTMLElement {
  const { percent } = checkCompleteness(product);
  const title = translate("productPreview.oneLook.generalPack");
  // The bar is hidden from screen readers, as the percentage beside it says the same in text.
  const bar = el("div", { className: "bar", "aria-hidden": true }, el("i", { style: `width: ${percent}%` }));
  return el("section", {}, el("p", { className: "row" }, title, el("b", { className: "num" }, `${percent}%`)), bar);
}

function blockElement({ title, pills, rows, missing }: OverviewBlock, onFix: (action: string) => void): HTMLElement {
  // The first missing item alone decides the state and the button. With four items missing, the
  // hint names three of them, and a click passes on the action of the first; once that is mended,
  // the next show moves the following one up.
  const [next] = missing;
  const state = next ? translate("productPreview.oneLook.needsFix") : "OK";
  // Each row becomes two neighbouring elements, a term and its description, which flatMap lines up
  // in one flat list for the dl.
  const facts = rows.flatMap(([label, value]) => [el("dt", {}, label), el("dd", { title: value }, value)]);
  const block = el(
    "section",
    { className: "overview-block" },
    el("h3", { className: "row" }, title, el("span", { className: next ? "tone-warn" : "tone-quiet" }, state)),
    el(
      "ul",
      { className: "chips num" },
      ...pills.map(({ text, isShort }) =>
        el("li", { className: isShort ? "chip short" : "chip" }, el("span", {}, text)),
      ),
    ),
    facts.length > 0 && el("dl", { className: "facts-grid" }, ...facts),
  );
  if (!next) return block;
  const labels = missing.slice(0, 3).map(({ label }) => label);
  const fix = el("button", { type: "button", className: "btn btn-small" }, translate("productPreview.oneLook.fix"));
  fix.addEventListener("click", () => onFix(next.action));
  const hint = translate("productPreview.oneLook.nextStep", labels.join(" / "));
  block.append(el("div", { className: "row" }, el("p", { className: "hint" }, hint), fix));
  return block;
}

function copyRows({ record }: Product): CopyRow[] {
  const { title, sku, category, brand, sourceUrl } = record;
  // Falsy parts are filtered out before joining, so a product with a category but no SKU gets no
  // stray separator, and one with neither gets an empty text, which leaves the whole row out.
  const summary = [
    sku && translate("productPreview.skuPrefix", sku),
    category && translate("productPreview.categoryPrefix", category),
  ];
  return [
    { label: "productPreview.kv.title", text: title },
    { label: "productPreview.kv.summary", text: summary.filter(Boolean).join(" · ") },
    { label: "productPreview.kv.brand", text: brand },
    { label: "productPreview.kv.price", text: describePrice(record) },
    { label: "productPreview.kv.variant", text: describeVariants(record) },
    { label: "productPreview.kv.logistics", text: describeLogistics(record) },
    { label: "productPreview.kv.source", text: sourceUrl, link: sourceUrl ? webAddressOf(sourceUrl) : null },
  ];
}

/**
 * With a link, the shortened address is shown, while the tooltip and the copy button keep the full
 * text. A source that webAddressOf gives no URL for is still shown and can be copied, but as plain
 * text.
 */
function copyRowElement({ label, text = "", link }: CopyRow): HTMLElement {
  const name = translateKey(label);
  const value = link
    ? el("a", { href: link.href, target: "_blank", rel: "noreferrer", title: text }, shortLinkText(text))
    : el("span", { title: text }, text);
  value.classList.add("cut");
  return el(
    "div",
    { className: "file-row" },
    el("span", { className: "hint" }, name),
    value,
    createCopyButton(text, name),
  );
}

function descriptionSection({ record, asset }: Product): HTMLElement[] {
  // The notes step in only when the record has no description at all. An empty description is kept
  // as it is and leads to no section.
  const text = record.description ?? textOf(asset.notes);
  // An empty list, so that the spread in show adds nothing.
  if (!text) return [];
  const title = translate("productPreview.description");
  return [
    el(
      "section",
      {},
      el("h3", { className: "sec-label" }, title, createCopyButton(text, title)),
      el("p", { className: "product-description" }, text),
    ),
  ];
}
