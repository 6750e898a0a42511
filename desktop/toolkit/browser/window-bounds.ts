import { setTimeout as wait } from "node:timers/promises";
import type { WindowOptions } from "../platform.ts";
import { type DevToolsSession, tell } from "./devtools.ts";

interface WindowBounds {
  minimize(): void;
  /** Brings a minimised window back. If the screen is doing that already, it is only waited for. */
  unminimize(isComingBack: boolean): Promise<void>;
}

const LONGEST_RETURN_MS = 5000;

/** Watches over the size of the window: the browser knows no smallest one, and lets it reach beyond the screen. */
export async function createWindowBounds(
  browser: DevToolsSession,
  page: DevToolsSession,
  targetId: string,
  { width, height, minWidth, minHeight }: WindowOptions,
): Promise<WindowBounds> {
  const { windowId } = await browser.send("Browser.getWindowForTarget", { targetId });
  page.on("Page.frameResized", () => {
    keepSmallest().catch(() => {}); // it has just been closed
  });
  tell(browser, "Browser.setWindowBounds", { windowId, bounds: { width, height } });
  if (!(await fitsOnScreen())) {
    tell(browser, "Browser.setWindowBounds", { windowId, bounds: { windowState: "maximized" } });
  }
  return {
    minimize: () => tell(browser, "Browser.setWindowBounds", { windowId, bounds: { windowState: "minimized" } }),
    unminimize,
  };

  /** Its frame needs some room too. */
  async function fitsOnScreen(): Promise<boolean> {
    const expression = `screen.availWidth > ${width} && screen.availHeight > ${height}`;
    const { result } = await page.send("Runtime.evaluate", { expression });
    return result.value === true;
  }

  async function unminimize(isComingBack: boolean): Promise<void> {
    const deadline = performance.now() + (isComingBack ? LONGEST_RETURN_MS : 0);
    while (await isMinimized()) {
      if (performance.now() < deadline) await wait(50);
      else return setNormal();
    }
  }

  async function isMinimized(): Promise<boolean> {
    const { bounds } = await browser.send("Browser.getWindowBounds", { windowId });
    return bounds.windowState === "minimized";
  }

  /** A window that was maximised isn't any more. */
  async function setNormal(): Promise<void> {
    await browser.send("Browser.setWindowBounds", { windowId, bounds: { windowState: "normal" } });
  }

  async function keepSmallest(): Promise<void> {
    const { bounds } = await browser.send("Browser.getWindowBounds", { windowId });
    const { width = minWidth, height = minHeight, windowState } = bounds;
    if (windowState !== "normal" || (width >= minWidth && height >= minHeight)) return;
    const enough = { width: Math.max(width, minWidth), height: Math.max(height, minHeight) };
    await browser.send("Browser.setWindowBounds", { windowId, bounds: enough });
  }
}
