import { el } from "../../shared/element.ts";
import { keepTabInside, onClickBeside } from "../../shared/modal-layer.ts";
import type { Translate } from "../collector-api.ts";
import { DRAWER_STYLE } from "./drawer-style.ts";

interface DrawerActions {
  preflightPage(): void;
  preflightUrl(): void;
  collect(): void;
}

export type CollectorDrawer = ReturnType<typeof createCollectorDrawer>;

/** A panel at the right edge. It covers the page while it is open, and keeps its content when it is closed. */
export function createCollectorDrawer(t: Translate, { preflightPage, preflightUrl, collect }: DrawerActions) {
  const title = el("h2", { id: "ppc-title" });
  const subtitle = el("p", { id: "ppc-subtitle", className: "hint" });
  const closeButton = createButton("ppc-close", "icon-btn", close);
  closeButton.textContent = "×";
  const urlLabel = el("label", { id: "ppc-label", className: "hint", htmlFor: "ppc-url" });
  const url = el("input", { id: "ppc-url", className: "field", type: "url", autocomplete: "off" });
  const urlButton = el("button", { id: "ppc-fetch-url", className: "btn" });
  const urlForm = el("form", { className: "ppc-section", noValidate: true }, urlLabel, url, urlButton);
  const status = el("p", { id: "ppc-status", className: "ppc-status" }, t("productpackCollector.panel.waitingStatus"));
  const summary = el("div", { id: "ppc-summary" });
  const refreshButton = createButton("ppc-refresh", "btn", preflightPage);
  const collectButton = createButton("ppc-collect", "btn btn-primary", collect);
  const drawer = el(
    "div",
    { id: "ppc-drawer", className: "dialog" },
    el("div", { id: "ppc-head", className: "dialog-head" }, el("div", {}, title, subtitle), closeButton),
    el("div", { className: "dialog-body scroll" }, urlForm, status, summary),
    el("div", { id: "ppc-actions", className: "dialog-foot" }, refreshButton, collectButton),
  );
  const root = el("div", { id: "ppc-overlay", className: "overlay", hidden: true }, drawer);
  let focusedBefore: HTMLElement | null = null;

  status.setAttribute("role", "status");
  drawer.setAttribute("role", "dialog");
  drawer.setAttribute("aria-modal", "true"); // the page's shortcuts rest while such an element is there
  drawer.setAttribute("aria-labelledby", title.id);
  urlForm.addEventListener("submit", (event) => {
    event.preventDefault();
    preflightUrl();
  });
  keepTabInside(root);
  closeByEscape();
  onClickBeside(root, close);
  applyStaticText();
  if (!document.getElementById("ppc-style")) document.head.append(el("style", { id: "ppc-style" }, DRAWER_STYLE));
  document.body.append(root);
  return { root, url, open, close, applyStaticText, setStatus, showSummary };

  function open(): void {
    if (!root.hidden) return;
    focusedBefore = document.activeElement as HTMLElement | null;
    root.hidden = false;
    url.focus();
    url.select(); // the next address takes the place of the last one
  }

  function close(): void {
    if (root.hidden) return;
    root.hidden = true;
    focusedBefore?.focus();
  }

  /** What the status and the summary say stays in the language in which it was said. */
  function applyStaticText(): void {
    const text = (name: string) => t(`productpackCollector.panel.${name}`);
    title.textContent = text("title");
    subtitle.textContent = text("subtitle");
    closeButton.ariaLabel = t("common.close");
    urlLabel.textContent = text("urlLabel");
    url.placeholder = text("urlPlaceholder");
    urlButton.textContent = text("preflightBtn");
    refreshButton.textContent = text("refreshBtn");
    collectButton.textContent = text("collectBtn");
  }

  function setStatus(text: string, isError = false): void {
    status.textContent = text;
    status.classList.toggle("is-error", isError);
  }

  function showSummary(parts: readonly HTMLElement[]): void {
    summary.replaceChildren(...parts);
  }

  function closeByEscape(): void {
    root.addEventListener("keydown", (event) => {
      if (event.key !== "Escape" || event.defaultPrevented || event.isComposing) return;
      event.preventDefault();
      close();
    });
  }
}

function createButton(id: string, className: string, onClick: () => void): HTMLButtonElement {
  return el("button", { id, className, type: "button", onclick: onClick });
}
