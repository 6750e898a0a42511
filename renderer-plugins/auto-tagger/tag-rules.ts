/** A name that holds any of the keywords calls for all of the tags. */
export interface TagRule {
  keywords: readonly string[];
  tags: readonly string[];
}

export const DEFAULT_RULES: readonly TagRule[] = [
  { keywords: ["figure", "bust", "character", "战士", "骑士", "手办"], tags: ["人物/手办"] },
  { keywords: ["house", "building", "castle", "tower", "建筑", "城堡"], tags: ["建筑/房屋"] },
  { keywords: ["dog", "cat", "dragon", "wolf", "bear", "动物"], tags: ["动物"] },
  { keywords: ["gear", "tool", "holder", "mount", "工具", "支架"], tags: ["机械/工具"] },
  { keywords: ["vase", "lamp", "decoration", "装饰", "摆件"], tags: ["装饰/摆件"] },
  { keywords: ["box", "case", "organizer", "收纳", "盒子"], tags: ["功能件"] },
  { keywords: ["pokemon", "mario", "gundam", "动漫", "游戏"], tags: ["游戏/动漫"] },
  { keywords: ["car", "plane", "ship", "rocket", "汽车", "飞机"], tags: ["交通工具"] },
];

/** The tags of an asset with those that its name calls for behind them, each once. */
export function applyRules(
  rules: readonly TagRule[],
  { name, tags }: { name: string; tags?: readonly string[] | null },
): string[] {
  const called = rules.filter((rule) => isCalledFor(rule, name)).flatMap((rule) => rule.tags);
  return [...new Set([...(tags ?? []), ...called])];
}

/** Keywords count anywhere in the name, also within a word: Chinese has no spaces between its words. */
export function isCalledFor({ keywords }: TagRule, name: string): boolean {
  const lowerCaseName = name.toLowerCase();
  return keywords.some((keyword) => lowerCaseName.includes(keyword.toLowerCase()));
}
