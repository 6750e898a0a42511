import { expect, test, vi } from "vitest";
import { standBy } from "../shell/app-context.ts";
import { installDesktopBridge } from "../shell/desktop-bridge-stand-in.ts";
import { initTabActions } from "./browser-tabs.ts";
import { initSiteLinks, openSite } from "./site-links.ts";

const SITE = "https://models.example/";

test("sites open in tabs of the desktop's window, and without one in the browser that shows the page", async () => {
  const open = vi.spyOn(window, "open").mockReturnValue(null);
  openSite(SITE);
  expect(open).toHaveBeenCalledExactlyOnceWith(SITE, "_blank", "noopener");

  const command = vi.fn(async () => ({ windowEpoch: 1, id: "tab1", generation: 0, restoreRemaining: 0 }));
  const subscribe = () => () => {};
  installDesktopBridge({ browserWorkspace: { command: command as never, subscribe } });
  document.body.innerHTML = `<div id="qb-content"></div><a href="${SITE}thing" target="_blank"><b>Thing</b></a>`;
  initTabActions(standBy);
  initSiteLinks();
  // The click lands on the element inside the link, so the listener has to find the link among its
  // ancestors.
  document.querySelector("b")!.click();
  await vi.waitFor(() => expect(command).toHaveBeenCalledWith("navigate", { id: "tab1", url: `${SITE}thing` }));
  // Still the one call from the first half: the link must not open a window as well.
  expect(open).toHaveBeenCalledOnce();
});
