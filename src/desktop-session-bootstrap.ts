import { chosenLanguage } from "./shell/chosen-language.ts";
import { el } from "./shell/element.ts";
import { storedTheme } from "./shell/theme.ts";
import { shell as texts } from "./texts/shell.ts";

const TICKET_PREFIX = "#plivora-session=";

void pairDesktopSession();

/** Proves that this page may talk to the local server, and only then loads the rest of it. */
async function pairDesktopSession(): Promise<void> {
  try {
    const ticket = takeTicket();
    if (ticket !== null) await exchangeTicket(ticket);
    await requireSession();
  } catch {
    return showOnly("desktopSession.reopen");
  }
  try {
    await import("./main.ts");
  } catch (error) {
    console.error("[Start] loading failed:", error);
    showOnly("desktopSession.startupFailed");
  }
}

/** The ticket in the page's address, which it leaves before anything is sent. */
function takeTicket(): string | null {
  const { hash, pathname, search } = window.location;
  if (!hash.startsWith(TICKET_PREFIX)) return null;
  window.history.replaceState(window.history.state, "", pathname + search);
  const ticket = hash.slice(TICKET_PREFIX.length);
  if (!/^[0-9a-f]{64}$/.test(ticket)) throw new Error("PAIR_INVALID");
  return ticket;
}

async function exchangeTicket(ticket: string): Promise<void> {
  const response = await fetch("/api/desktop-session/exchange", {
    method: "POST",
    headers: { "Content-Type": "application/json" },
    credentials: "same-origin",
    cache: "no-store",
    body: JSON.stringify({ ticket }),
  });
  if (!response.ok) throw new Error("PAIR_DENIED");
}

async function requireSession(): Promise<void> {
  const response = await fetch("/api/desktop-session/status", { credentials: "same-origin", cache: "no-store" });
  const answer = response.ok ? await response.json() : null;
  if (answer?.authorized !== true) throw new Error("SESSION_DENIED");
}

/** Puts one message in the place of the whole page, which couldn't do anything now. */
function showOnly(message: "desktopSession.reopen" | "desktopSession.startupFailed"): void {
  const language = chosenLanguage();
  document.documentElement.lang = language;
  document.documentElement.dataset.theme = storedTheme();
  const text = texts[message][language === "en" ? 0 : 1];
  document.body.replaceChildren(el("p", { className: "start-message", role: "alert" }, text));
}
