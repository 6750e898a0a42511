/*
 * Shows a single line above the web page when the desktop reports that a site's files are
 * withheld, and takes it away again. Both ways ask for a new browser layout, since the line
 * changes the room left for the page.
 */
import type { BrowserWorkspaceNews } from "../../common/desktop-records.ts";
import { byId, el } from "../shell/element.ts";
import { translate } from "../shell/i18n.ts";
import { requestBrowserLayout } from "../shell/overlays/browser-workspace-visibility.ts";
import { activeBrowserTab } from "./tab-list.ts";

type ResourceNotice = Extract<BrowserWorkspaceNews, { type: "resource-notice" }>;

const TEXTS = {
  RESOURCE_DENIED: "browserTabs.siteResourceDenied",
  SITE_VERIFICATION_REQUIRED: "browserTabs.siteVerificationRequired",
} as const;

/** One line above the web page, which would cover it anywhere else: why the site's files don't come. */
export function showResourceNotice({ id, generation, reason }: ResourceNotice): void {
  const tab = activeBrowserTab();
  const isShown = byId("browser-view")?.classList.contains("active");
  // News can arrive late, so it must match both the active tab and that tab's present generation.
  // A reason without a text of its own is dropped, and hasOwn keeps inherited names such as
  // toString from passing.
  if (!isShown || tab?.id !== id || tab.generation !== generation || !Object.hasOwn(TEXTS, reason)) return;
  byId("qb-resource-notice")?.remove();
  const line = el("p", { id: "qb-resource-notice", className: "notice", role: "status" }, translate(TEXTS[reason]));
  byId("qb-download-chrome")?.append(line);
  requestBrowserLayout();
}

export function removeResourceNotice(): void {
  const notice = byId("qb-resource-notice");
  if (!notice) return;
  notice.remove();
  requestBrowserLayout();
}
