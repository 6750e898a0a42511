import type { ProductMediaRole } from "../../../common/product/product-media.ts";
import type { MediaItem } from "./reader-result.ts";

/** Says what each item is for and of which kind it is, unless it says so itself. */
export function applyMediaRoles(media: readonly MediaItem[]): MediaItem[] {
  return media.map((item, index) => {
    const role = item.role || guessMediaRole(item, index);
    return { ...item, role, kind: item.kind || (role === "video" ? "video" : "image") };
  });
}

/** Words that shops use in file names and descriptions of pictures. The first row that fits decides. */
const ROLE_WORDS: readonly (readonly [ProductMediaRole, RegExp])[] = [
  ["video", /video|\.mp4|\.webm|\.mov/i],
  ["instruction_image", /manual|guide|pdf|instruction|install|说明|安装/i],
  ["size_chart", /size|dimension|chart|spec|尺寸|尺码/i],
  ["white_background", /white|background|白底/i],
  ["lifestyle_image", /scene|lifestyle|\bmodel\b|\broom\b|场景/i],
  ["detail_image", /detail|close|zoom|详情|细节/i],
  ["variant_image", /variant|sku|colou?r|颜色|款式/i],
  ["packaging_image", /packag(?:e|ing)|包装/i],
  ["main_image", /cover|main|hero|主图|封面/i],
];

export function guessMediaRole({ role, alt, name, url }: MediaItem, index = 0): ProductMediaRole {
  const text = [role, alt, name, url].filter(Boolean).join(" ");
  const named = ROLE_WORDS.find(([, words]) => words.test(text));
  if (named) return named[0];
  return index === 0 ? "main_image" : "gallery_image";
}
