/*
 * Keeps the page's theme. The stored choice is read as the module loads; initTheme applies it and
 * then follows the select. Each change passes through setTheme, which brings storage, root
 * element, select and listeners to the same value.
 */
import { byId } from "./element.ts";
import { readStored, writeStored } from "./page-storage.ts";

type Theme = "dark" | "light";

const THEME_KEY = "qv-theme";
let theme = storedTheme();

export function storedTheme(): Theme {
  // Anything but "light", nothing stored included, means dark.
  return readStored(THEME_KEY) === "light" ? "light" : "dark";
}

function setTheme(chosen: Theme): void {
  theme = chosen;
  writeStored(THEME_KEY, theme);
  document.documentElement.dataset.theme = theme;
  const select = byId<HTMLSelectElement>("theme-select");
  if (select) select.value = theme;
  document.dispatchEvent(new CustomEvent("qv:theme-changed", { detail: { theme } }));
}

export function initTheme(): void {
  setTheme(theme);
  const select = byId<HTMLSelectElement>("theme-select");
  select?.addEventListener("change", () => setTheme(select.value as Theme));
}
