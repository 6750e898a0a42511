import type { Page } from "playwright-core";

/**
 * Plays a tab that lies in the program's own page: an element there, whose scripts run in a real page of their own, and
 * which tells when that goes elsewhere. Answers the page.
 */
export async function openTabPage(program: Page): Promise<Page> {
  const context = await program.context().browser()!.newContext();
  const site = await context.newPage();
  await program.exposeFunction("runInSite", (script: string) => site.evaluate(script));
  await program.evaluate(() => {
    const { runInSite } = window as unknown as { runInSite(script: string): Promise<unknown> };
    const tabPage = document.createElement("div");
    tabPage.className = "qb-webview";
    tabPage.addEventListener("did-start-navigation", () => (tabPage.ariaBusy = "true"));
    tabPage.addEventListener("dom-ready", () => (tabPage.ariaBusy = "false"));
    Object.assign(tabPage, {
      executeJavaScript: runInSite,
      isLoading: () => tabPage.ariaBusy !== "false",
      getWebContentsId: () => 1,
    });
    document.body.append(tabPage);
  });
  site.on("request", (request) => {
    if (request.isNavigationRequest() && request.frame() === site.mainFrame()) {
      signal("did-start-navigation", { isMainFrame: true, isInPlace: false });
    }
  });
  site.on("domcontentloaded", () => signal("dom-ready"));
  site.on("load", () => signal("did-finish-load"));
  return site;

  function signal(type: string, details: object = {}): void {
    const dispatch = ([type, details]: readonly [string, object]) => {
      document.querySelector(".qb-webview")?.dispatchEvent(Object.assign(new Event(type), details));
    };
    program.evaluate(dispatch, [type, details] as const).catch(() => {}); // the program has been closed
  }
}
