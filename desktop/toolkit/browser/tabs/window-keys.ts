import type { TabOptions } from "../../platform.ts";
import type { XScreen } from "./x-screen.ts";

const ANY_MODIFIER = 0x8000;
const MODIFIERS = { Control: 4, Alt: 8 } as const;
const SHIFT = 1;
const CAPS_LOCK = 2;
const NUM_LOCK = 16;
/** The server takes keys with exactly the modifiers that it was told. */
const OTHER_MODIFIERS = [0, SHIFT].flatMap((shift) =>
  [0, CAPS_LOCK].flatMap((caps) => [0, NUM_LOCK].map((num) => shift | caps | num)),
);
const ASYNCHRONOUS = 1;

/** Letters stand for themselves. */
const KEY_SYMBOLS: Record<string, number> = { F5: 0xffc2, F6: 0xffc3, ArrowLeft: 0xff51, ArrowRight: 0xff53 };

/**
 * Takes some keys before the window's program sees them, whatever frame of its page has the focus and whatever that does.
 * Answers how to stop.
 */
export function takeKeys(
  screen: XScreen,
  window: number,
  { keys, onKeys }: Pick<TabOptions, "keys" | "onKeys">,
): () => void {
  const taken = keys.map((combo) => ({
    combo,
    modifier: combo.with ? MODIFIERS[combo.with] : 0,
    codes: screen.keyCodesOf(KEY_SYMBOLS[combo.key] ?? combo.key.charCodeAt(0)),
  }));
  for (const { modifier, codes } of taken) {
    const sets = modifier ? OTHER_MODIFIERS.map((others) => modifier | others) : [ANY_MODIFIER];
    for (const code of codes)
      for (const set of sets) screen.client.GrabKey(window, 0, set, code, ASYNCHRONOUS, ASYNCHRONOUS);
  }
  return screen.onEvent(({ name, wid, keycode, buttons }) => {
    if (name !== "KeyPress" || wid !== window) return;
    const match = taken.find(({ codes, modifier }) => codes.includes(keycode) && (buttons & modifier) === modifier);
    if (match) onKeys(match.combo);
  });
}
