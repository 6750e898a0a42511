import type { PageSnapshot } from "../page-snapshot.ts";
import { collectWithCommonReaders } from "../readers/common-readers.ts";
import { normalizeMediaUrls } from "../readers/media-addresses.ts";
import { applyMediaRoles } from "../readers/media-roles.ts";
import type { MediaItem, ReaderResult } from "../readers/reader-result.ts";
import type { SiteDetection } from "../readers/site-detection.ts";

/** Reads a product's page with what is known of its site. */
export type SiteAdapter = (snapshot: PageSnapshot, site: SiteDetection) => ReaderResult;

/** An adapter that reads what all shops have in common, and adds its own step to that. */
export function createAdapter(
  name: string,
  confidence: number,
  ownStep: (product: ReaderResult, snapshot: PageSnapshot) => ReaderResult = (product) => product,
): SiteAdapter {
  return (snapshot, site) =>
    withAdapterSource(ownStep(collectWithCommonReaders(snapshot, site), snapshot), name, confidence);
}

/** Names the adapter as the source of all fields that no reader has answered for. */
export function withAdapterSource(product: ReaderResult, adapterName: string, confidence = 0.88): ReaderResult {
  const own = Object.keys(product.fields)
    .filter((name) => !product.fieldSources[name])
    .map((name) => [name, { source: "adapter", path: `${adapterName}.${name}`, confidence }]);
  return { ...product, fieldSources: { ...product.fieldSources, ...Object.fromEntries(own) } };
}

/** Puts the pictures that are surely the product's before the others, of which none is the main one then. */
export function withOwnMedia(product: ReaderResult, own: readonly MediaItem[], base = ""): ReaderResult {
  const others = own.length === 0 ? product.media : product.media.map(asFurtherPicture);
  return { ...product, media: applyMediaRoles(normalizeMediaUrls([...own, ...others], base)) };
}

function asFurtherPicture(item: MediaItem): MediaItem {
  return item.role === "main_image" ? { ...item, role: "gallery_image" } : item;
}

export function withTag(product: ReaderResult, tag: string): ReaderResult {
  const tags = Array.isArray(product.fields.tags) ? product.fields.tags : [];
  return { ...product, fields: { ...product.fields, tags: [...new Set([...tags, tag])] } };
}

export function withAttribute(product: ReaderResult, name: string, value: string): ReaderResult {
  const attributes = { ...(product.fields.attributes as object | undefined), [name]: value };
  return { ...product, fields: { ...product.fields, attributes } };
}
