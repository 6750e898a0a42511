import { setTimeout as wait } from "node:timers/promises";
import type { WindowLayout } from "../platform.ts";
import type { DevToolsSession } from "./devtools.ts";
import type { XScreen } from "./tabs/x-screen.ts";

interface LayoutOptions {
  session: DevToolsSession;
  screen: XScreen;
  /** A part of the window's class, by which it is found on the screen. */
  windowClass: string;
  onChange: () => void;
}

const SEARCH_PAUSE_MS = 50;
const LONGEST_SEARCH_MS = 30_000;

/** Follows how much room a window has for tabs, in pixels of the screen, and whether it can be seen. */
export function followLayout({ session, screen, windowClass, onChange }: LayoutOptions) {
  let layout: WindowLayout = { width: 0, height: 0, zoom: 1, isShown: true };
  const screenWindow = findWindow();
  session.on("Page.frameResized", measure);
  session.on("Page.loadEventFired", measure);
  screenWindow.then(
    (window) => screen.onWindowEvent(window, () => void checkState(window)),
    (error) => console.error(`[Browser] ${error.message}`), // only tabs need it
  );
  return { screenWindow, current: () => layout, hide, show };

  async function findWindow(): Promise<number> {
    const deadline = performance.now() + LONGEST_SEARCH_MS;
    while (performance.now() < deadline) {
      const window = await screen.findByClass(windowClass);
      if (window) return window;
      await wait(SEARCH_PAUSE_MS);
    }
    throw new Error("The window isn't on the screen.");
  }

  /** Its tabs go first: they would stay on the screen without it. */
  async function hide(): Promise<void> {
    const window = await screenWindow;
    change({ isShown: false });
    screen.hide(window);
  }

  async function show(): Promise<void> {
    await screen.show(await screenWindow);
  }

  /** The ratio holds the zoom of the page and the scale of the screen. */
  async function measure(): Promise<void> {
    const expression = "[devicePixelRatio, innerWidth, innerHeight]";
    const answer = await session.send("Runtime.evaluate", { expression, returnByValue: true }).catch(() => null);
    if (!answer) return; // the window has just been closed
    const [zoom, width, height] = answer.result.value;
    change({ zoom, width: Math.round(width * zoom), height: Math.round(height * zoom) });
  }

  async function checkState(window: number): Promise<void> {
    change({ isShown: await screen.isShown(window) });
  }

  function change(found: Partial<WindowLayout>): void {
    const changed = { ...layout, ...found };
    if (JSON.stringify(changed) === JSON.stringify(layout)) return;
    layout = changed;
    onChange();
  }
}
