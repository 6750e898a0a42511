/*
 * Builds the drawer's elements once and returns them as a hidden overlay: account bar, recovery
 * bar, sign-in form, tab row and the three tabs. Little state is kept here; clicks call the
 * plug-in's methods, which find the elements again by id. Renaming an id therefore also means
 * changing the code that looks it up. Signing out is the one action here that asks for
 * confirmation first.
 */
import { el } from "../../shared/element.ts";
import { followWithFocus, keepTabInside, onClickBeside } from "../../shared/modal-layer.ts";
import type { DrawerTab, MakerWorld, Region } from "../makerworld.ts";
import { createSignInForm } from "../sign-in/sign-in-layout.ts";
import { askForConfirmation } from "./confirmation.ts";
import { createActions, createButton } from "./drawer-controls.ts";
import { REGION_IDS } from "./drawer-elements.ts";
import { createAutoTab, createQueueTab, createSearchTab } from "./drawer-tabs.ts";

/**
 * The order here is that of the buttons and of the arrow keys. The first part of each pair also
 * forms the ids: `queue` gives `mwp-queue-tab` and `mwp-tab-queue`.
 */
const TABS: readonly [DrawerTab, string][] = [
  ["search", "makerworld.tabSearch"],
  ["queue", "makerworld.tabQueue"],
  ["auto", "makerworld.tabAuto"],
];

/** Builds the drawer, hidden, in the language of the moment. Everybody finds its elements by their ids. */
export function createDrawer(plugin: MakerWorld): HTMLElement {
  const title = el("h2", { id: "mwp-title" }, "🐼 MakerWorld");
  const close = { label: plugin._t("common.close"), className: "icon-btn" };
  const box = el(
    "div",
    { id: "mwp-drawer", role: "dialog", ariaModal: "true", tabIndex: -1 },
    el(
      "div",
      { id: "mwp-head" },
      title,
      createButton("mwp-close", "✕", () => plugin._close(), close),
    ),
    createAccountBar(plugin),
    createRecoveryBar(plugin),
    createSignInForm(plugin),
    createTabRow(plugin),
    createSearchTab(plugin),
    createQueueTab(plugin),
    createAutoTab(plugin),
  );
  box.setAttribute("aria-labelledby", title.id);
  // The overlay, not the box, carries `hidden`, so the dimmed background and the dialog appear and
  // vanish together.
  const overlay = el("div", { id: "mwp-overlay", className: "overlay", hidden: true }, box);
  overlay.dataset.repeated = "false"; // the second half of a double click does nothing, but for the page numbers
  onClickBeside(overlay, () => plugin._close());
  keepTabInside(overlay);
  followWithFocus(overlay, box);
  return overlay;
}

function createAccountBar(plugin: MakerWorld): HTMLElement {
  const test = { className: "btn btn-quiet btn-small" };
  return el(
    "div",
    { id: "mwp-auth-bar" },
    createAccount(plugin, "global", "makerworld.regionGlobal", "makerworld.logoutConfirmGlobal"),
    createAccount(plugin, "china", "makerworld.regionChina", "makerworld.logoutConfirmChina"),
    createButton("mwp-proxy-btn", plugin._t("makerworld.testProxyBtn"), () => plugin._testProxy(), test),
  );
}

function createAccount(plugin: MakerWorld, region: Region, name: string, question: string): HTMLElement {
  // Called without its object from here on, so `_t` must not depend on `this`.
  const t = plugin._t;
  // For `global` this gives `mwp-gl`, and so the ids `mwp-gl-dot`, `mwp-gl-email` and
  // `mwp-gl-btn`.
  const id = `mwp-${REGION_IDS[region]}`;
  return el(
    "div",
    { className: "mwp-account", role: "group", ariaLabel: t(name) },
    el("span", { id: `${id}-dot`, className: "mwp-dot" }),
    t(name),
    el("span", { id: `${id}-email`, className: "mwp-account-name cut", hidden: true }),
    createButton(`${id}-btn`, t("makerworld.loginBtn"), signInOrOut, { className: "btn btn-small" }),
  );

  async function signInOrOut(): Promise<void> {
    // Read at the click, not when the bar is built: the same button signs in or out, depending on
    // the account's state at that moment.
    const { loggedIn, email } = plugin._state[region];
    if (!loggedIn) {
      plugin._showLoginForm(region);
      return;
    }
    const texts = { message: t(question, email), cancel: t("common.cancel"), confirm: t("makerworld.logoutBtn") };
    // Anything but a clear yes resolves to false and leaves the account signed in.
    if (await askForConfirmation(plugin._panel!, texts)) await plugin._logout(region);
  }
}

/** Filled and wired whenever there is something to recover. */
function createRecoveryBar({ _t }: MakerWorld): HTMLElement {
  return el(
    "div",
    { id: "mwp-download-recovery", role: "status", hidden: true },
    el("p", { id: "mwp-recovery-message" }),
    el("p", { className: "hint" }, _t("makerworld.verificationReturnHint")),
    createActions(
      createButton("mwp-recovery-website", _t("makerworld.openVerificationWebsite"), null),
      createButton("mwp-recovery-retry", _t("makerworld.returnAndRetry"), null),
      createButton("mwp-recovery-later", _t("makerworld.retryLater"), null, { className: "btn btn-quiet" }),
    ),
  );
}

function createTabRow(plugin: MakerWorld): HTMLElement {
  const buttons = TABS.map(([tab, label]) => {
    // The empty class replaces the default `btn`, so a tab isn't styled like an ordinary button.
    const button = createButton(`mwp-${tab}-tab`, plugin._t(label), () => plugin._switchTab(tab), { className: "" });
    button.dataset.tab = tab;
    button.role = "tab";
    button.setAttribute("aria-controls", `mwp-tab-${tab}`);
    // Search is marked as the selected tab from the start, before `_switchTab` has ever run.
    markTab(button, tab === "search");
    // `_updateQBadge` finds this by its class, fills it and shows it once something is waiting.
    if (tab === "queue") button.append(el("span", { className: "badge mwp-q-badge", hidden: true }));
    return button;
  });
  const row = el("div", { id: "mwp-tabs", className: "info-tabs", role: "tablist" }, ...buttons);
  row.setAttribute("aria-labelledby", "mwp-title");
  row.addEventListener("keydown", (event) => {
    const current = buttons.indexOf(event.target as HTMLButtonElement);
    // With three tabs, ArrowRight on the last gives (2 + 1) % 3 = 0, the first. ArrowLeft on the
    // first gives -1, which `at` reads as the last. Other keys give undefined and keep their usual
    // effect.
    const place = { ArrowRight: (current + 1) % buttons.length, ArrowLeft: current - 1, Home: 0, End: -1 }[event.key];
    if (place === undefined) return;
    event.preventDefault();
    const next = buttons.at(place)!; // before the first one comes the last
    // The click runs the same handler as the mouse, so moving with the keys also switches the tab.
    next.click();
    next.focus();
  });
  return row;
}

/**
 * Sets the look, the state for screen readers and the tab order together. Exactly one button of
 * the row should be selected, so that the Tab key stops there once.
 */
export function markTab(button: HTMLElement, isSelected: boolean): void {
  button.classList.toggle("active", isSelected);
  button.ariaSelected = String(isSelected);
  button.tabIndex = isSelected ? 0 : -1; // the arrow keys lead to the others
}
