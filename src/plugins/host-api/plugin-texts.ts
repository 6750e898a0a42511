import type { PluginHost } from "./plugin-host.ts";

/** The plug-in's own texts in the language of the page, which has texts for plug-ins, too. */
export function createI18n({ manifest }: PluginHost) {
  const { defaultLocale, messages } = manifest.i18n ?? {};
  const { t: translateKey, currentLang, onLangChanged } = window.__qvI18n;
  return { t, currentLang, onLangChanged };

  function t(key: string, ...values: unknown[]): string {
    const text = messages?.[currentLang()]?.[key] ?? messages?.[defaultLocale || "en"]?.[key];
    if (typeof text !== "string") return translateKey(key, ...values);
    return text.replace(/\{(\d+)\}/g, (place, index) => (index in values ? String(values[index] ?? "") : place));
  }
}
