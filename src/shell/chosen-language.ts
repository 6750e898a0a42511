import { readStored } from "./page-storage.ts";

export type Language = "en" | "zh";

export const LANGUAGE_KEY = "qv-lang";

/** The language that the user chose, else the browser's, else English. */
export function chosenLanguage(): Language {
  const stored = readStored(LANGUAGE_KEY);
  if (stored === "en" || stored === "zh") return stored;
  return (navigator.language ?? "").toLowerCase().startsWith("zh") ? "zh" : "en";
}
