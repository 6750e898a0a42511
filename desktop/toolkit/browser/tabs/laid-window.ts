import type { Rect } from "../../platform.ts";
import type { XScreen } from "./x-screen.ts";

export interface LaidWindow {
  /** In pixels of the screen, from the corner of the window below; null hides it. */
  place(box: Rect | null): void;
  forget(): void;
}

interface LaidWindowEvents {
  /** It is hidden and has the keyboard, which the window below could use. */
  onLostKeyboard(): void;
  onTitle(): void;
}

const SET = 0;
const BOUNDING = 0;
const NO_SHAPE = 0;
/** Some desktops take an empty shape for none. */
const OUTSIDE = [[-1, -1, 1, 1]] as const;
/** The flags for functions and decorations, then "close" as the only function, and no decoration. */
const CLOSABLE_WITHOUT_FRAME = [3, 32, 0, 0, 0];

/**
 * Lays a window without a frame over another one, hidden at first. It stays above that one and is minimised with it. It is
 * no child of it: then menus would close at once, and the keyboard would follow the mouse.
 */
export function layOver(
  screen: XScreen,
  below: number,
  window: number,
  { onLostKeyboard, onTitle }: LaidWindowEvents,
): LaidWindow {
  const { client, shape, write } = screen;
  let box: Rect | null = null;
  let corner = "";
  let hasKeyboard = false;
  let isAway = false;

  write(window, "WM_TRANSIENT_FOR", "WINDOW", below);
  write(window, "_MOTIF_WM_HINTS", "_MOTIF_WM_HINTS", ...CLOSABLE_WITHOUT_FRAME);
  write(window, "_GTK_FRAME_EXTENTS", "CARDINAL", 0, 0, 0, 0); // no shadow
  write(window, "_NET_WM_WINDOW_TYPE", "ATOM", "_NET_WM_WINDOW_TYPE_UTILITY");
  write(window, "_NET_WM_STATE", "ATOM", "_NET_WM_STATE_SKIP_TASKBAR", "_NET_WM_STATE_SKIP_PAGER");
  write(window, "_NET_WM_USER_TIME", "CARDINAL", 0); // takes no keyboard when it appears
  shape.SelectInput(window, 1);
  stayHidden();
  const stopFollowing = screen.onEvent((event) => {
    // Some window managers tell a window of a move only at its end. The frame around it moves all the time.
    if (event.name === "ConfigureNotify") void follow();
    // The browser takes the shape off whenever the window changes, as while it is new.
    if (event.name === "ShapeNotify" && event.window === window && event.x >= 0) stayHidden();
  });
  const stopListening = screen.onWindowEvent(window, ({ name }) => {
    if (name === "PropertyNotify") return onTitle();
    hasKeyboard = name === "FocusIn";
    void leaveKeyboard();
  });
  const stopHiding = screen.onHidden(below, hideAlong);
  client.ReparentWindow(window, screen.root, 0, 0);
  client.MapWindow(window);
  return { place, forget };

  function forget(): void {
    stopFollowing();
    stopListening();
    stopHiding();
  }

  /**
   * Back from the tray, the window below is a new one to its manager, which has forgotten what belongs over it: this one
   * has to come back as well, even if it was opened meanwhile.
   */
  function hideAlong(isBelowHidden: boolean): void {
    if (!isAway) screen.hide(window);
    isAway = isBelowHidden;
    hasKeyboard = false; // not every manager lets it know
    if (isAway) return;
    write(window, "_NET_WM_USER_TIME", "CARDINAL", 0);
    void screen.show(window);
  }

  function place(wanted: Rect | null): void {
    box = wanted;
    corner = "";
    if (box) void follow();
    else stayHidden();
    void leaveKeyboard();
  }

  /** Window managers like to give it to a new window, and to leave it with one that can't be seen any more. */
  async function leaveKeyboard(): Promise<void> {
    const isLost = () => !box && hasKeyboard;
    if (isLost() && (await screen.isShown(below)) && isLost()) onLostKeyboard();
  }

  /** With a shape that lies outside it can't be seen. The browser knows that, so its page draws nothing meanwhile. */
  function stayHidden(): void {
    if (!box) shape.Rectangles(SET, BOUNDING, window, 0, 0, OUTSIDE);
  }

  async function follow(): Promise<void> {
    if (!box) return;
    const found = await screen.cornerOf(below);
    if (!box || !found || corner === `${found.x},${found.y}`) return;
    const isNewPlace = corner === "";
    corner = `${found.x},${found.y}`;
    client.ConfigureWindow(window, { ...box, x: found.x + box.x, y: found.y + box.y });
    if (isNewPlace) shape.Mask(SET, BOUNDING, window, 0, 0, NO_SHAPE);
  }
}
