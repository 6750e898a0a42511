import { translateKey } from "../shell/i18n.ts";

/** What a platform is called; one that isn't known here stands for itself. */
export function platformText(id: string): string {
  const key = `productPreview.platform.${id}`;
  const text = translateKey(key);
  return text === key ? id : text;
}
