import { el } from "../../shell/element.ts";
import { icon } from "../../shell/icon-element.ts";

/** Looked for in a tag from top to bottom; the first that it contains wins. */
const ICONS_BY_KEYWORD: readonly (readonly [keyword: string, icon: string])[] = [
  ["机械", "cog"],
  ["工具", "wrench"],
  ["交通", "car"],
  ["汽车", "car"],
  ["车", "car"],
  ["人物", "user"],
  ["手办", "landmark"],
  ["功能", "zap"],
  ["游戏", "gamepad-2"],
  ["动漫", "flag"],
  ["装饰", "home"],
  ["摆件", "layers"],
  ["建筑", "landmark"],
  ["模型", "package"],
  ["工程", "wrench"],
  ["花", "flower-2"],
  ["动物", "paw-print"],
  ["食物", "utensils"],
  ["自然", "leaf"],
  ["科幻", "rocket"],
  ["武器", "swords"],
  ["艺术", "palette"],
  ["教育", "book-open"],
  ["hot wheels", "car"],
  ["cults", "skull"],
  ["thingiverse", "ruler"],
];

function tagIconName(tag: string): string {
  const text = tag.toLowerCase();
  return ICONS_BY_KEYWORD.find(([keyword]) => text.includes(keyword))?.[1] ?? "tag";
}

export function tagIcon(tag: string): HTMLElement {
  return /makerworld/i.test(tag) ? el("i", {}, "🐼") : icon(tagIconName(tag));
}
