/**
 * An element of this document that shows another site's page. Its members and events are those that window toolkits
 * give such elements: "dom-ready", "did-finish-load", "did-start-navigation" (see `NavigationStart`),
 * "did-start-loading" and "destroyed".
 */
export interface TabPage extends HTMLElement {
  /** Runs a script among the globals of the site's own scripts and answers the value of its last statement. */
  executeJavaScript(script: string, asIfByUser: boolean): Promise<unknown>;
  isLoading?(): boolean;
  /** A whole number above 0 as soon as there is a page. */
  getWebContentsId?(): number;
}

export interface NavigationStart extends Event {
  isMainFrame: boolean;
  /** Within the same document, whose globals then stay. */
  isInPlace: boolean;
}

export const TAB_PAGE_SELECTOR = ".qb-webview";

export function isTabPage(element: Element | null | undefined): element is TabPage {
  return typeof (element as Partial<TabPage> | null | undefined)?.executeJavaScript === "function";
}

/** An element that has no page yet may refuse at once: that, too, is a promise that fails. */
export async function runInTabPage(tabPage: TabPage, script: string): Promise<unknown> {
  return tabPage.executeJavaScript(script, true);
}

/**
 * A function as a script for a page. It travels as text, so it may use nothing but its arguments and the page's globals.
 */
export function scriptOf<Arguments extends readonly unknown[]>(
  run: (...args: Arguments) => unknown,
  ...args: Arguments
): string {
  return `(${run})(${args.map((argument) => JSON.stringify(argument)).join(", ")})`;
}
