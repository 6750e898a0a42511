/*
 * Turns a preflight into three elements: a grid of the product's title and counts, a row of role
 * chips, and a line that names what is missing. Nothing is attached to the page here, so the
 * caller places them. The visible labels come from the translator, while role names are shown as
 * they stand in the data.
 */
import { el } from "../../shared/element.ts";
import type { CollectionPreflight } from "../collection/product-preflight.ts";
import type { Translate } from "../collector-api.ts";

/** Shows what was found of a product, and what is missing. */
export function createPreflightSummary(t: Translate, preflight: CollectionPreflight): HTMLElement[] {
  const { productPack, mediaCount, videoCount, documentCount, missing } = preflight;
  const text = (name: string) => t(`productpackCollector.panel.${name}`);
  const missingTexts = missing.map(({ key, args = [] }) => t(`productpackCollector.missing.${key}`, ...args));
  // An empty title gets a substitute text, but a count of zero is still shown, as 0.
  const cells = [
    createCell(productPack.title || text("untitled"), text("labelProduct")),
    createCell(`${mediaCount}`, text("labelImages")),
    createCell(`${videoCount}`, text("labelVideos")),
    createCell(`${documentCount}`, text("labelDocs")),
  ];
  const chips = countRoles(productPack.media).map(([role, count]) =>
    el("span", { className: "chip" }, `${role} ${count}`),
  );
  return [
    el("div", { className: "ppc-grid" }, ...cells),
    el("div", { className: "ppc-roles chips" }, ...chips),
    el("p", { className: "ppc-missing" }, missingTexts.join("、") || text("noMissing")),
  ];
}

function createCell(value: string, label: string): HTMLElement {
  return el("div", {}, el("b", { className: "cut", title: value }, value), el("small", { className: "hint" }, label));
}

/** In the order in which the roles first occur. */
function countRoles(media: readonly { role?: string }[] = []): [role: string, count: number][] {
  // A map keeps the place of a key's first entry when its value changes: main, detail, main gives
  // main 2, then detail 1. Empty and absent roles are counted together as unknown.
  const counts = new Map<string, number>();
  for (const { role } of media) counts.set(role || "unknown", (counts.get(role || "unknown") ?? 0) + 1);
  return [...counts];
}
