/*
 * Draws the editable list of the start page's sites in the settings window. One render function
 * hangs on three events: the category being opened, the language changing and the bookmarks
 * changing. The buttons and the form touch just the bookmark store and never the rows, so what
 * they do becomes visible through the bookmarks' change callback, which builds the whole list
 * again.
 */
import {
  addBookmark,
  loadBookmarks,
  onBookmarksChanged,
  removeBookmark,
  resetBookmarks,
} from "../browser/bookmarks.ts";
import { isOfferedHere } from "../shell/desktop-bridge.ts";
import { byId, el } from "../shell/element.ts";
import { onLanguageChanged, translate } from "../shell/i18n.ts";
import { onCategorySelected } from "./settings-window.ts";

/**
 * Counted in UTF-16 units, as `maxLength` does: a flag takes exactly 4, while emoji joined from
 * several characters can be longer and don't fit.
 */
const LONGEST_EMOJI = 4;

/** Lists the sites on the browser's start page, where they can be added and removed. */
export function initBrowserSites(): void {
  const item = document.querySelector<HTMLElement>('.sw-nav-item[data-cat="browser"]');
  if (item) item.hidden = !isOfferedHere("browserWorkspace");
  onCategorySelected("browser", renderBrowserSites);
  onLanguageChanged(renderBrowserSites);
  onBookmarksChanged(renderBrowserSites);
}

/**
 * Replaces the add row along with the others, so whatever stood in its fields is gone after a
 * redraw. The form itself never empties them.
 */
function renderBrowserSites(): void {
  const resetAll = button("btn", translate("settingsWindow.browser.resetAll"), resetBookmarks);
  resetAll.id = "browser-sites-reset-btn";
  byId("browser-sites-list")?.replaceChildren(
    ...loadBookmarks().map(createRow),
    createAddRow(),
    el("div", { className: "set-row" }, resetAll),
  );
}

function createRow({ id, name, url, icon }: ReturnType<typeof loadBookmarks>[number]): HTMLElement {
  return el(
    "div",
    { className: "set-row" },
    el("span", { className: "emoji", "aria-hidden": true }, icon),
    el("span", { className: "cut", dir: "auto" }, name),
    el("span", { className: "hint cut" }, url),
    el("span", { className: "gap" }),
    button("btn btn-quiet btn-small", translate("settingsWindow.browser.remove"), () => removeBookmark(id)),
  );
}

function createAddRow(): HTMLElement {
  const icon = textField("🌐");
  icon.maxLength = LONGEST_EMOJI;
  icon.classList.add("emoji-field");
  const name = textField(translate("settingsWindow.browser.namePh"));
  const url = textField(translate("settingsWindow.browser.urlPh"));
  const add = el("button", { type: "submit", className: "btn btn-primary" }, translate("settingsWindow.browser.add"));
  const form = el("form", { className: "set-row" }, icon, name, url, add);
  form.addEventListener("submit", (event) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    // Blanks alone count as empty, and then nothing happens. Name and address are handed on as
    // typed, the icon trimmed and possibly empty.
    if (name.value.trim() && url.value.trim()) addBookmark(name.value, url.value, icon.value.trim());
  });
  return form;
}

function textField(placeholder: string): HTMLInputElement {
  const properties = { type: "text", className: "field", autocomplete: "off", placeholder } as const;
  return el("input", { ...properties, "aria-label": placeholder });
}

function button(className: string, text: string, act: () => void): HTMLButtonElement {
  const element = el("button", { type: "button", className }, text);
  element.addEventListener("click", act);
  return element;
}
