import { isPlainRecord, type UnknownRecord } from "../exact-record.ts";
import { assetKindFromName, isImageName, isVideoName } from "./file-kinds.ts";
import { compact, firstText, listOf, numberOf, textOf } from "./loose-values.ts";

export const PRODUCTPACK_MEDIA_ROLES = [
  "main_image",
  "gallery_image",
  "detail_image",
  "white_background",
  "lifestyle_image",
  "size_chart",
  "variant_image",
  "packaging_image",
  "instruction_image",
  "video",
  "document",
] as const;

export type ProductMediaRole = (typeof PRODUCTPACK_MEDIA_ROLES)[number];

/** What older products and outside programs call the roles. */
const PRODUCTPACK_MEDIA_ROLE_ALIASES: ReadonlyMap<string, ProductMediaRole> = new Map([
  ["main", "main_image"],
  ["cover", "main_image"],
  ["hero", "main_image"],
  ["gallery", "gallery_image"],
  ["detail", "detail_image"],
  ["scenario", "lifestyle_image"],
  ["lifestyle", "lifestyle_image"],
  ["dimension", "size_chart"],
  ["size", "size_chart"],
  ["variant", "variant_image"],
  ["manual", "instruction_image"],
  ["guide", "instruction_image"],
  ["copy", "document"],
  ["source", "document"],
  ["other", "document"],
]);

/** Words anywhere in a name that tell the role; the first row with one of them decides. */
const ROLE_WORDS: readonly (readonly [ProductMediaRole, readonly string[]])[] = [
  ["main_image", ["main", "cover", "hero", "主图", "封面"]],
  ["white_background", ["white", "background", "白底"]],
  ["lifestyle_image", ["scene", "scenario", "lifestyle", "场景"]],
  ["detail_image", ["detail", "close", "细节", "详情"]],
  ["size_chart", ["size", "dimension", "spec", "尺寸", "规格"]],
  ["variant_image", ["variant", "sku", "颜色", "色号", "款式"]],
  ["packaging_image", ["packaging", "package", "包装"]],
  ["instruction_image", ["manual", "guide", "instruction", "说明书", "说明"]],
  ["document", ["copy", "text", "desc", "文案"]],
];

/** One picture, video or document of a product. It may describe a file of the library, of a package, or an address. */
export interface ProductMediaItem {
  id: string;
  role: ProductMediaRole;
  kind: string;
  url?: string;
  /** Inside a package: the name of its entry. */
  path: string;
  name: string;
  localName?: string;
  /** The asset whose file it is: the product itself, or one that is linked to it. */
  assetId?: string;
  originalAssetId?: string;
  alt?: string;
  variantSku?: string;
  usageRights?: string;
  source?: string;
  width?: number;
  height?: number;
  size?: number;
  checksum?: unknown;
  [extension: string]: unknown;
}

export function normalizeMediaList(value: unknown): ProductMediaItem[] {
  return listOf(value).map((given, index) => {
    const item: UnknownRecord = typeof given === "string" ? { path: given } : isPlainRecord(given) ? given : {};
    const numbered = `media_${index + 1}`;
    const name = firstText(item.name, item.localName, item.path) ?? numbered;
    const path = firstText(item.path, item.localName, item.url) ?? name;
    return compact({
      ...item,
      id: firstText(item.id) ?? numbered,
      role: guessMediaRole(item, index),
      kind: firstText(item.kind, item.type) ?? assetKindFromName(path),
      url: firstText(item.url) ?? (/^https?:\/\//i.test(path) ? path : undefined),
      path,
      name,
      localName: firstText(item.localName),
      assetId: firstText(item.assetId),
      originalAssetId: firstText(item.originalAssetId),
      alt: firstText(item.alt),
      variantSku: firstText(item.variantSku),
      usageRights: firstText(item.usageRights),
      source: firstText(item.source),
      width: numberOf(item.width),
      height: numberOf(item.height),
      size: numberOf(item.size),
    });
  });
}

export function normalizeMediaRole(value: unknown, fallback: ProductMediaRole = "document"): ProductMediaRole {
  const word = textOf(value).toLowerCase();
  const role = PRODUCTPACK_MEDIA_ROLES.find((candidate) => candidate === word);
  return role ?? PRODUCTPACK_MEDIA_ROLE_ALIASES.get(word) ?? fallback;
}

/** The role that a media item says it has, else what its name suggests. The first picture is the main one. */
export function guessMediaRole(input: unknown, index = 0): ProductMediaRole {
  if (isPlainRecord(input)) {
    if (textOf(input.role)) return normalizeMediaRole(input.role);
    return guessFromName(firstText(input.name, input.localName, input.path, input.url) ?? "", index);
  }
  return guessFromName(textOf(input), index);
}

function guessFromName(name: string, index: number): ProductMediaRole {
  if (isImageName(name)) return guessPictureRole(name, index);
  return roleInName(name) ?? (isVideoName(name) ? "video" : "document");
}

/** For what is a picture, whatever it is called: "mug texture.png" has "text" in its name, and is no document. */
export function guessPictureRole(name: string, index: number): ProductMediaRole {
  const said = roleInName(name);
  if (said && said !== "document") return said;
  return index === 0 ? "main_image" : "gallery_image";
}

function roleInName(name: string): ProductMediaRole | undefined {
  const lowerCased = name.toLowerCase();
  return ROLE_WORDS.find(([, words]) => words.some((word) => lowerCased.includes(word)))?.[0];
}
