/*
 * Describes a linked asset in a badge, a name and a line of facts. The first file with a localName
 * supplies badge and name; without one the badge is empty and the asset's own name is used. The
 * role that opens the facts depends on that name as well, so the name has to be settled first.
 */
import { fileDisplayName, fileExtension } from "../../detail/asset-files.ts";
import { assetAttributeBadge } from "../../library/asset-facts.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { type TextKey, translate, translateKey } from "../../shell/i18n.ts";

/** What an asset of each type is to a product; the name of a text may say more. */
const ROLES: Readonly<Record<string, TextKey>> = {
  product: "productPreview.role.collectedProduct",
  video: "productPreview.role.shortVideo",
  spreadsheet: "productPreview.role.spreadsheet",
  archive: "productPreview.role.assetPack",
  "3d_model": "productPreview.role.assetFile",
  audio: "productPreview.role.audio",
  ai_asset: "productPreview.role.aiAsset",
};
const MANUAL = /manual|guide|说明书/i;
const COPY_TEXT = /copy|文案/i;

/** One line about an asset that belongs to a product. */
export function describeLinkedAsset(asset: Asset): { badge: string; name: string; facts: string } {
  const file = asset.files?.find(({ localName }) => localName);
  const name = file ? fileDisplayName(file) : asset.name;
  // A missing or non-numeric value becomes 0. With 12 sheets the facts give the sheet count; with
  // 0 they give at most the first attribute badge.
  const sheets = Number(asset.properties?.sheets) || 0;
  const facts = sheets > 0 ? [translate("productPreview.unitSheets", sheets)] : assetAttributeBadge(asset).slice(0, 1);
  return {
    badge: file ? fileExtension(file).toUpperCase() : "",
    name,
    facts: [translateKey(roleOf(asset, name)), ...facts].join(" · "),
  };
}

/**
 * The asset type decides first, and words in the name count only for types that ROLES doesn't
 * list. The manual test is for documents and comes before the copy test, so a document named "copy
 * guide" is a manual, while an asset of an unlisted type with that name is copy text.
 */
function roleOf({ assetType = "" }: Asset, name: string): TextKey {
  if (Object.hasOwn(ROLES, assetType)) return ROLES[assetType]!;
  const isDocument = assetType === "document";
  if (isDocument && MANUAL.test(name)) return "productPreview.role.manual";
  if (COPY_TEXT.test(name)) return "productPreview.role.copy";
  return isDocument ? "productPreview.role.document" : "productPreview.role.asset";
}
