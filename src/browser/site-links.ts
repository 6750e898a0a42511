import { desktopBridge } from "../shell/desktop-bridge.ts";
import { openBrowserTab } from "./browser-tabs.ts";

/** Another site's page, wherever that can be shown: in a tab here, or in the browser that shows this page. */
export function openSite(address: string): void {
  if (desktopBridge()?.browserWorkspace) void openBrowserTab(address, address);
  else window.open(address, "_blank", "noopener");
}

/** The desktop's window opens no others: what a link would open in one becomes a tab. */
export function initSiteLinks(): void {
  if (!desktopBridge()?.browserWorkspace) return;
  document.addEventListener("click", (event) => {
    const link = (event.target as Element).closest<HTMLAnchorElement>('a[target="_blank"]');
    if (!link || event.defaultPrevented) return;
    event.preventDefault();
    openSite(link.href);
  });
}
