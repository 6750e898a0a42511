/*
 * Builds what a tab shows while it has no web page: the home page with its search and bookmark
 * cards, or the notice after a failed load. Both replace all that the given element held, so they
 * can be called again to refresh it. No listeners are attached here; the buttons carry data
 * attributes that tell whoever handles the clicks what to do.
 */
import { el } from "../shell/element.ts";
import { translate } from "../shell/i18n.ts";
import { icon } from "../shell/icon-element.ts";
import { loadBookmarks } from "./bookmarks.ts";

/** What a tab shows before it loads a page. Whoever holds it listens for its search, cards and buttons. */
export function renderHomepage(element: HTMLElement): void {
  const placeholder = translate("browserTabs.searchPlaceholder");
  const field = el("input", {
    className: "field-input",
    type: "text",
    name: "address",
    autocomplete: "off",
    spellcheck: false,
    placeholder,
    "aria-label": placeholder,
  });
  element.replaceChildren(
    el(
      "div",
      { className: "qb-home scroll" },
      el("h1", {}, "Plivora"),
      el("p", { className: "hint" }, translate("browserTabs.subtitle")),
      el(
        "form",
        { className: "qb-search" },
        el("label", { className: "field" }, icon("search"), field),
        el("button", { type: "submit", className: "btn btn-primary" }, translate("browserTabs.searchBtn")),
      ),
      el("div", { className: "qb-sites" }, ...loadBookmarks().map(createSite), createAddCard()),
    ),
  );
}

/** What a tab shows when its page couldn't be loaded, or has crashed. */
export function renderLoadFailure(element: HTMLElement): void {
  // The action goes into data-nav, as home, back or refresh, and is all that tells a click handler
  // these three buttons apart.
  const button = (action: string, className: string, text: string) =>
    el("button", { type: "button", className, "data-nav": action }, text);
  element.replaceChildren(
    el(
      "div",
      { className: "qb-failure" },
      icon("globe", 24),
      el("p", {}, translate("browserTabs.loadFailed")),
      el(
        "div",
        { className: "actions" },
        button("home", "btn", translate("browserTabs.homePage")),
        button("back", "btn", translate("browserTabs.backPage")),
        button("refresh", "btn btn-primary", translate("browserTabs.retryPage")),
      ),
    ),
  );
}

/**
 * The card and its remove button are siblings, because HTML allows no button inside another. The
 * card carries the address to open, the other button the id of the bookmark to remove. A bookmark
 * without an icon gets the globe. The remove button's spoken label adds the site's name, as its
 * title is the same on every card.
 */
function createSite({ id, name, url, icon: emoji }: ReturnType<typeof loadBookmarks>[number]): HTMLElement {
  const title = translate("browserTabs.deleteTitle");
  return el(
    "div",
    { className: "qb-site" },
    el(
      "button",
      { type: "button", className: "qb-site-card", title: url, "data-url": url },
      el("span", { className: "qb-site-icon", "aria-hidden": true }, emoji || "🌐"),
      el("span", { className: "cut", dir: "auto" }, name),
    ),
    el(
      "button",
      {
        type: "button",
        className: "icon-btn",
        title,
        "aria-label": `${title}: ${name}`,
        "data-remove-bookmark": id,
      },
      icon("x", 12),
    ),
  );
}

/**
 * It looks like a site card but has no data-url, so the two can be told apart by their attributes.
 * It comes after the bookmarks and is there even when none are left.
 */
function createAddCard(): HTMLElement {
  return el(
    "button",
    { type: "button", className: "qb-site-card", "data-add-bookmark": true },
    el("span", { className: "qb-site-icon", "aria-hidden": true }, "＋"),
    el("span", { className: "cut" }, translate("addBookmarkTitle")),
  );
}
