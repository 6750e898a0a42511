/// <reference path="./x11.d.ts" />
import { EventEmitter } from "node:events";
import x11, { type ShapeExtension, type XClient, type XDisplay, type XEvent } from "x11";

/** The X server whose screen shows the windows: theirs can be moved, shaped and watched there. */
export interface XScreen {
  readonly client: XClient;
  readonly root: number;
  readonly shape: ShapeExtension;
  /** Tells when a window comes or goes, moves, or changes its shape. */
  onEvent(callback: (event: XEvent) => void): () => void;
  /** Tells when a window gets or loses the keyboard, and when its properties change, such as its title. To one listener at a time. */
  onWindowEvent(window: number, callback: (event: XEvent) => void): () => void;
  /** A window that is never shown, for others to lie in. */
  createHiddenWindow(): number;
  /** The keys that bear a symbol, whatever must be pressed with them to get it. */
  keyCodesOf(symbol: number): number[];
  /** A property of a window; empty when it has none, and when the window has gone. */
  read(window: number, property: string): Promise<Buffer>;
  write(window: number, property: string, type: string, ...values: (number | string)[]): void;
  /** Whether a window is neither minimised nor hidden. */
  isShown(window: number): Promise<boolean>;
  /** Takes a window from the screen and out of the task bar, even when it is minimised. */
  hide(window: number): void;
  /** Brings it back as it was; by then its manager knows. */
  show(window: number): Promise<void>;
  /** Tells when a window has been hidden, and when it comes back. */
  onHidden(window: number, callback: (isHidden: boolean) => void): () => void;
  /** The corner of a window on the screen; null when the window has gone. */
  cornerOf(window: number): Promise<{ x: number; y: number } | null>;
  /** The window whose class contains a text, wherever its manager has put it. */
  findByClass(text: string): Promise<number | null>;
  close(): void;
}

/** Every property that is read or written, and what their values are called. */
const NAMES = [
  "WM_CLASS",
  "WM_STATE",
  "WM_TRANSIENT_FOR",
  "_MOTIF_WM_HINTS",
  "_NET_WM_NAME",
  "_NET_WM_STATE",
  "_NET_WM_STATE_SKIP_PAGER",
  "_NET_WM_STATE_SKIP_TASKBAR",
  "_NET_WM_USER_TIME",
  "_NET_WM_WINDOW_TYPE",
  "_NET_WM_WINDOW_TYPE_UTILITY",
  "_GTK_FRAME_EXTENTS",
  "ATOM",
  "CARDINAL",
  "WINDOW",
];
const ANY_TYPE = 0;
const NORMAL_STATE = 1;
const UNMAP_NOTICE = 18;
const LONGEST_PROPERTY = 250; // in units of four bytes

/** Null where no X server answers. */
export async function connectToScreen(): Promise<XScreen | null> {
  if (process.platform !== "linux" || !process.env.DISPLAY) return null;
  try {
    return await connect();
  } catch {
    return null;
  }
}

async function connect(): Promise<XScreen> {
  const { client, screen, min_keycode, max_keycode } = await ask<XDisplay>((answer) => x11.createClient(answer));
  client.on("error", () => {}); // a window can go at any time
  const root = screen[0]!.root;
  const shape = await ask<ShapeExtension>((answer) => client.require("shape", answer));
  const numbers = await Promise.all(NAMES.map((name) => ask<number>((done) => client.InternAtom(false, name, done))));
  const atoms = new Map(NAMES.map((name, index) => [name, numbers[index]!]));
  const keys = await ask<number[][]>((answer) =>
    client.GetKeyboardMapping(min_keycode, max_keycode - min_keycode + 1, answer),
  );
  const callbacks = new Set<(event: XEvent) => void>();
  /** How the hidden windows were, such as maximised: their manager forgets it. */
  const hiddenStates = new Map<number, Promise<Buffer>>();
  const hidden = new EventEmitter().setMaxListeners(0);
  client.on("event", (event) => {
    for (const callback of callbacks) callback(event);
  });
  client.ChangeWindowAttributes(root, { eventMask: x11.eventMask.SubstructureNotify });

  const read: XScreen["read"] = (window, property) =>
    ask<{ data: Buffer }>((answer) =>
      client.GetProperty(0, window, atoms.get(property)!, ANY_TYPE, 0, LONGEST_PROPERTY, answer),
    ).then(
      ({ data }) => data,
      () => Buffer.alloc(0),
    );

  const onEvent: XScreen["onEvent"] = (callback) => {
    callbacks.add(callback);
    return () => callbacks.delete(callback);
  };

  return {
    client,
    root,
    shape,
    read,
    onEvent,
    createHiddenWindow: () => {
      const window = client.AllocID();
      client.CreateWindow(window, root, 0, 0, 1, 1, 0, 0, 0, 0, { overrideRedirect: true });
      client.ChangeWindowAttributes(window, { eventMask: x11.eventMask.SubstructureNotify });
      return window;
    },
    onWindowEvent: (window, callback) => {
      client.ChangeWindowAttributes(window, {
        eventMask: x11.eventMask.PropertyChange | x11.eventMask.FocusChange,
      });
      const stop = onEvent((event) => {
        if (event.wid === window && /^(PropertyNotify|FocusIn|FocusOut)$/.test(event.name)) callback(event);
      });
      return () => {
        stop();
        client.ChangeWindowAttributes(window, { eventMask: 0 });
      };
    },
    keyCodesOf: (symbol) => keys.flatMap((symbols, index) => (symbols.includes(symbol) ? [min_keycode + index] : [])),
    write: (window, property, type, ...values) => {
      const units = values.map((value) => (typeof value === "string" ? atoms.get(value)! : value));
      const bytes = Buffer.from(Uint32Array.from(units).buffer);
      client.ChangeProperty(0, window, atoms.get(property)!, atoms.get(type)!, 32, bytes);
    },
    isShown: async (window) => {
      const state = await read(window, "WM_STATE");
      return state.length > 0 && state.readUInt32LE(0) === NORMAL_STATE;
    },
    hide: (window) => {
      hiddenStates.set(window, read(window, "_NET_WM_STATE"));
      client.UnmapWindow(window);
      // Of a minimised window, which isn't on the screen anyway, its manager hears only by this.
      const notice = Buffer.alloc(32);
      notice[0] = UNMAP_NOTICE;
      notice.writeUInt32LE(root, 4);
      notice.writeUInt32LE(window, 8);
      client.SendEvent(root, 0, x11.eventMask.SubstructureNotify | x11.eventMask.SubstructureRedirect, notice);
      hidden.emit(String(window), true);
    },
    show: async (window) => {
      const state = await hiddenStates.get(window);
      hiddenStates.delete(window);
      if (state) client.ChangeProperty(0, window, atoms.get("_NET_WM_STATE")!, atoms.get("ATOM")!, 32, state);
      client.MapWindow(window);
      if (state) hidden.emit(String(window), false);
      await read(window, "WM_STATE");
    },
    onHidden: (window, callback) => {
      hidden.on(String(window), callback);
      return () => hidden.off(String(window), callback);
    },
    cornerOf: (window) =>
      ask<{ destX: number; destY: number }>((answer) => client.TranslateCoordinates(window, root, 0, 0, answer)).then(
        ({ destX, destY }) => ({ x: destX, y: destY }),
        () => null,
      ),
    findByClass: (text) => findBelow(root, text),
    close: () => client.terminate(),
  };

  async function findBelow(window: number, text: string): Promise<number | null> {
    if ((await read(window, "WM_CLASS")).includes(text)) return window;
    const { children } = await ask<{ children: number[] }>((answer) => client.QueryTree(window, answer)).catch(() => ({
      children: [],
    }));
    const found = await Promise.all(children.map((child) => findBelow(child, text)));
    return found.find((match) => match !== null) ?? null;
  }
}

/** The package calls back. Saying true there keeps a refusal from being reported once more. */
function ask<Value>(question: (answer: (error: Error | null | undefined, value: Value) => boolean) => void) {
  return new Promise<Value>((resolve, reject) => {
    question((error, value) => {
      if (error) reject(error);
      else resolve(value);
      return true;
    });
  });
}
