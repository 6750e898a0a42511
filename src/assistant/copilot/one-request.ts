import { delay } from "../../shell/delay.ts";
import { errorMessage } from "../../shell/display-values.ts";
import { byId, el } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { appendBlock, appendCopilotMessage } from "./messages.ts";

interface Exchange<Answer> {
  ask: (signal: AbortSignal) => Promise<Answer>;
  use: (answer: Answer) => void;
  /** What the user reads when it fails. */
  failureText: (reason: string) => string;
}

type Status = "connected" | "disconnected" | "thinking";

const TIME_LIMIT_MS = 60_000;

/** The request that was begun last: "Stop" ends it, and only its end makes the panel idle. */
let current: AbortController | null = null;

export function isBusy(): boolean {
  return current !== null;
}

/** Ends the wait only: the server may still finish what it has begun. */
export function stopWaiting(): void {
  current?.abort();
}

/** Asks the assistant and shows that it thinks, until there is an answer, a failure or no patience left. */
export async function exchange<Answer>({ ask, use, failureText }: Exchange<Answer>): Promise<void> {
  const request = new AbortController();
  let isTimedOut = false;
  const timer = setTimeout(() => {
    isTimedOut = true;
    request.abort();
  }, TIME_LIMIT_MS);
  current = request;
  showBusy(true);
  const dots = appendBlock("thinking", el("i"), el("i"), el("i"));
  try {
    const answer = await ask(request.signal);
    dots.remove();
    use(answer);
  } catch (error) {
    await delay(0); // a page that is left fails, too: it is gone by then, and keeps no message about that
    dots.remove();
    if (request.signal.aborted) {
      appendCopilotMessage("system", translate(isTimedOut ? "copilot.requestTimeout" : "copilot.requestAborted"));
    } else appendCopilotMessage("error", failureText(reasonOf(error)));
  } finally {
    clearTimeout(timer);
    if (current === request) {
      current = null;
      showBusy(false);
    }
  }
}

export function reasonOf(error: unknown): string {
  return errorMessage(error) || translate("copilot.requestFailedFallback");
}

export function showStatus(status: Status): void {
  const dot = byId("copilot-status-dot");
  if (dot) dot.dataset.status = status;
}

function showBusy(busy: boolean): void {
  showStatus(busy ? "thinking" : "connected");
  const button = byId("copilot-send-btn");
  if (!button) return;
  const textKey = busy ? "copilot.stopBtn" : "common.send";
  button.dataset.i18n = textKey; // the language can be changed meanwhile
  button.textContent = translate(textKey);
}
