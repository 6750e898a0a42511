import { currentLanguage } from "./i18n.ts";

const LOCALES: Readonly<Record<string, string>> = { zh: "zh-CN", en: "en-US" };

export function currentLocale(): string {
  return LOCALES[currentLanguage()] ?? "en-US";
}

/** 11/14/2026 */
export function formatDate(date: number | string): string {
  const form = { year: "numeric", month: "2-digit", day: "2-digit" } as const;
  return new Date(date).toLocaleDateString(currentLocale(), form);
}

/** 11/14, 09:05 AM */
export function formatDateTime(date: number | string): string {
  const form = { month: "2-digit", day: "2-digit", hour: "2-digit", minute: "2-digit" } as const;
  return new Date(date).toLocaleString(currentLocale(), form);
}
