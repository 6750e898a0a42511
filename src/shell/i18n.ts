import { isPlainRecord } from "../../common/exact-record.ts";
import { type TextKey, translationTables } from "../texts/index.ts";
import { chosenLanguage, LANGUAGE_KEY, type Language } from "./chosen-language.ts";
import { byId, setText } from "./element.ts";
import { writeStored } from "./page-storage.ts";

export type { TextKey } from "../texts/index.ts";

/** Fired on the document after every change of the language, with the code in its detail `lang`. */
const LANGUAGE_CHANGED = "qv:lang-changed";

type Entry = string | ((...values: unknown[]) => string);
type TextArguments<Key extends TextKey> = (typeof translationTables)["en"][Key] extends (
  ...values: infer Values
) => string
  ? Values
  : [];

const tables = translationTables as unknown as Readonly<Record<Language, Readonly<Record<string, Entry>>>>;
let language = chosenLanguage();

export function currentLanguage(): Language {
  return language;
}

/** The text of a key in the current language. */
export function translate<Key extends TextKey>(key: Key, ...values: TextArguments<Key>): string {
  return translateKey(key, ...values);
}

/** The same for keys that are composed or that come from the server: an unknown key is its own text. */
export function translateKey(key: string, ...values: unknown[]): string {
  const entry = findEntry(language, key) ?? findEntry("en", key) ?? key;
  return typeof entry === "function" ? entry(...values) : entry;
}

/** The text of a message from the server: a key with its arguments, as a record or as JSON, or a finished sentence. */
export function tField(message: unknown): string {
  const value = typeof message === "string" ? parseJson(message) : message;
  if (isPlainRecord(value) && typeof value.key === "string") {
    return translateKey(value.key, ...(Array.isArray(value.args) ? value.args : []));
  }
  return String(message ?? "");
}

/** Calls back after every change of the language; gives the way to stop that. */
export function onLanguageChanged(listener: (event: CustomEvent<{ lang: Language }>) => void): () => void {
  document.addEventListener(LANGUAGE_CHANGED, listener as EventListener);
  return () => document.removeEventListener(LANGUAGE_CHANGED, listener as EventListener);
}

export function setLanguage(lang: Language): void {
  language = lang;
  writeStored(LANGUAGE_KEY, lang);
  document.documentElement.lang = lang;
  document.title = "Plivora";
  translateDocument();
  const select = byId<HTMLSelectElement>("lang-select");
  if (select) select.value = lang;
  setText("logo-text", translate("logoText"));
  document.dispatchEvent(new CustomEvent(LANGUAGE_CHANGED, { detail: { lang } }));
}

/** Puts the current language into the page document and follows the language select. */
export function initLang(): void {
  setLanguage(language);
  const select = byId<HTMLSelectElement>("lang-select");
  select?.addEventListener("change", () => setLanguage(select.value as Language));
}

const MARKED_PLACES: readonly [attribute: string, fill: (element: Element, text: string) => void][] = [
  ["data-i18n", (element, text) => (element.textContent = text)],
  ["data-i18n-placeholder", (element, text) => element.setAttribute("placeholder", text)],
  ["data-i18n-title", (element, text) => element.setAttribute("title", text)],
  ["data-i18n-alt", (element, text) => element.setAttribute("alt", text)],
  ["data-i18n-label", (element, text) => element.setAttribute("label", text)],
  ["data-i18n-aria-label", (element, text) => element.setAttribute("aria-label", text)],
];

function translateDocument(): void {
  for (const [attribute, fill] of MARKED_PLACES) {
    for (const element of document.querySelectorAll(`[${attribute}]`)) {
      fill(element, translateKey(element.getAttribute(attribute) ?? ""));
    }
  }
}

function findEntry(lang: string, key: string): Entry | undefined {
  const table = tables[lang as Language] ?? tables.en;
  return Object.hasOwn(table, key) ? table[key] : undefined;
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

declare global {
  interface Window {
    /** The page's texts and language, for plug-ins. */
    __qvI18n: { t: typeof translateKey; currentLang: typeof currentLanguage; onLangChanged: typeof onLanguageChanged };
  }
}
window.__qvI18n = { t: translateKey, currentLang: currentLanguage, onLangChanged: onLanguageChanged };
