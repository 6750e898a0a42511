import { byId, el } from "../../shell/element.ts";
import { readStoredJson, writeStoredJson } from "../../shell/page-storage.ts";

type MessageRole = "user" | "agent" | "system" | "error" | "log";

interface StoredMessage {
  role: MessageRole;
  /** As it was shown, in the language of that moment. */
  text: string;
  /** Milliseconds since the epoch. */
  ts: number;
}

const HISTORY_KEY = "qz.copilot.history.v1";
const MAX_MESSAGES = 100;

/** Shows what was said before the page was loaded; false when there is nothing. */
export function restoreMessages(): boolean {
  const messages = readMessages();
  for (const { role, text } of messages) appendCopilotMessage(role, text, false);
  return messages.length > 0;
}

export function appendCopilotMessage(role: MessageRole, text: string, isKept = true): void {
  appendBlock(role, text);
  if (isKept) keepMessage(role, text);
}

/** Adds a line about what happened, unless the last one says the same. */
export function appendCopilotLog(text: string): void {
  const last = byId("copilot-messages")?.lastElementChild;
  if (last?.classList.contains("log") && last.textContent === text) return;
  appendCopilotMessage("log", text);
}

/** A notice with a button; it is gone with the page. */
export function appendCopilotActionMessage(text: string, buttonText: string, action: () => void): void {
  const button = el("button", { type: "button", className: "btn btn-small", onclick: action }, buttonText);
  appendBlock("system", el("p", {}, text), button);
}

/** Adds anything to the end of the conversation, and shows it. */
export function appendBlock(kind: MessageRole | "confirm" | "thinking", ...content: (Node | string)[]): HTMLElement {
  const block = el("div", { className: `copilot-message ${kind}` }, ...content);
  const list = byId("copilot-messages");
  list?.append(block);
  list?.scrollTo({ top: list.scrollHeight });
  return block;
}

export function keepMessage(role: MessageRole, text: string): void {
  // Read anew each time: another window may have added to it.
  const messages = [...readMessages(), { role, text, ts: Date.now() }];
  writeStoredJson(HISTORY_KEY, messages.slice(-MAX_MESSAGES));
}

function readMessages(): StoredMessage[] {
  const stored = readStoredJson(HISTORY_KEY);
  return (Array.isArray(stored) ? stored : [])
    .slice(-MAX_MESSAGES)
    .filter((message) => typeof message?.text === "string");
}
