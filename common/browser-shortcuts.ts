/** What keys do in the built-in browser, whether a web page has the keyboard or the application's own. */
export const BROWSER_SHORTCUTS = [
  { key: "t", with: "Control", action: "new" },
  { key: "w", with: "Control", action: "close" },
  { key: "r", with: "Control", action: "refresh" },
  { key: "F5", action: "refresh" },
  { key: "ArrowLeft", with: "Alt", action: "back" },
  { key: "ArrowRight", with: "Alt", action: "fwd" },
  { key: "F6", action: "address" },
  { key: "l", with: "Control", action: "address" },
] as const;

export type BrowserShortcut = (typeof BROWSER_SHORTCUTS)[number]["action"];
