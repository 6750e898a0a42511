import { setTimeout as wait } from "node:timers/promises";
import type { XScreen } from "./x-screen.ts";

export interface WindowDrawer {
  /** Takes out the window with this title, as soon as it is there. */
  take(title: string): Promise<number>;
}

const CHECK_MS = 10;
const LONGEST_SEARCH_MS = 30_000;

/**
 * Puts every new window whose class contains a text where nobody sees it: into one that is never shown itself. So none
 * flashes up before it has its place, and those that nobody wants never do.
 */
export function openWindowDrawer(screen: XScreen, windowClass: string): WindowDrawer {
  const { client, root } = screen;
  const drawer = screen.createHiddenWindow();
  const kept = new Set<number>();
  /** New windows that have no class yet, and how to stop waiting for it. */
  const nameless = new Map<number, () => void>();
  screen.onEvent(({ name, parent, wid }) => {
    if (name === "CreateNotify" && parent === root) {
      nameless.set(
        wid,
        screen.onWindowEvent(wid, () => void sort(wid)),
      );
      void sort(wid);
    }
    if (name === "DestroyNotify") {
      stopWaiting(wid);
      kept.delete(wid);
    }
  });
  return { take };

  async function sort(window: number): Promise<void> {
    const name = await screen.read(window, "WM_CLASS");
    if (name.length === 0 || !nameless.has(window)) return;
    stopWaiting(window);
    if (!name.includes(windowClass)) return;
    client.ReparentWindow(window, drawer, 0, 0);
    kept.add(window);
  }

  function stopWaiting(window: number): void {
    nameless.get(window)?.();
    nameless.delete(window);
  }

  async function take(title: string): Promise<number> {
    const deadline = performance.now() + LONGEST_SEARCH_MS;
    while (performance.now() < deadline) {
      for (const window of kept) {
        if ((await screen.read(window, "_NET_WM_NAME")).toString() !== title) continue;
        kept.delete(window);
        return window;
      }
      await wait(CHECK_MS);
    }
    throw new Error("The browser shows no window for the tab.");
  }
}
