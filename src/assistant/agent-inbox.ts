/*
 * Keeps the assistant's suggestions in one module-level list and shows them as cards in a panel
 * that a button opens. loadSuggestions replaces the list from the server, then redraws cards and
 * badges; server events, a refresh event, opening the panel and a finished action all lead back to
 * it. No card is taken out by hand: running or dismissing one ends in a fresh load. Whether the
 * panel is open is read from its CSS class, not from a variable.
 */
import { apiClient } from "../shell/api.ts";
import { errorMessage } from "../shell/display-values.ts";
import { byId, el } from "../shell/element.ts";
import type { ServerEvent } from "../shell/events/sse-bus.ts";
import { onLanguageChanged, type TextKey, tField, translate } from "../shell/i18n.ts";
import { icon } from "../shell/icon-element.ts";
import { createLateAnswerGuard } from "../shell/late-answers.ts";
import { giveFocusBack } from "../shell/overlays/a11y.ts";
import { closeByEscape } from "../shell/overlays/escape-key.ts";
import { showToast } from "../shell/toast.ts";
import { carryOutSuggestion } from "./suggested-action.ts";

interface InboxSuggestion {
  id: string;
  severity?: string;
  title?: unknown;
  body?: unknown;
  impact?: { affectedCount?: number; spaceRecoveredBytes?: number } | null;
}

const SEVERITY_ICONS: Readonly<Record<string, string>> = { warning: "triangle-alert", action_required: "circle-alert" };
/**
 * Only `value` goes to the server. The label and description are text keys, looked up when a card
 * is built, so they follow a change of language.
 */
const dismissReasons: readonly { value: string; label: TextKey; description: TextKey }[] = [
  {
    value: "not_relevant",
    label: "agentInbox.dismissReason.notRelevant.label",
    description: "agentInbox.dismissReason.notRelevant.desc",
  },
  {
    value: "too_aggressive",
    label: "agentInbox.dismissReason.tooAggressive.label",
    description: "agentInbox.dismissReason.tooAggressive.desc",
  },
  {
    value: "manual_later",
    label: "agentInbox.dismissReason.manualLater.label",
    description: "agentInbox.dismissReason.manualLater.desc",
  },
  {
    value: "always_ignore",
    label: "agentInbox.dismissReason.alwaysIgnore.label",
    description: "agentInbox.dismissReason.alwaysIgnore.desc",
  },
];
const PEEK_MS = 3000;
const MB = 1024 ** 2;
const GB = 1024 ** 3;

let suggestions: InboxSuggestion[] = [];
let peekTimer: ReturnType<typeof setTimeout> | undefined;
const answers = createLateAnswerGuard();

/** Binds the button and the panel in which the assistant's suggestions wait for the user. */
export function initAgentInbox(): void {
  byId("agent-fab")?.addEventListener("click", () => (isOpen() ? closeAgentInbox() : openAgentInbox()));
  byId("inbox-close-btn")?.addEventListener("click", closeAgentInbox);
  // The button keeps the focus while the panel slides in.
  for (const id of ["agent-inbox-panel", "agent-fab"]) closeByEscape(byId(id), closeAgentInbox, isOpen);
  byId("inbox-view-all-btn")?.addEventListener("click", () => void loadSuggestions("resolved"));
  document.addEventListener("sse:agent", (event) => {
    // The prefix also lets `agent.suggestion.resolved` and `agent.suggestion.dismissed` through,
    // so the list is read again when a suggestion is settled, too.
    if (!(event as CustomEvent<ServerEvent>).detail.type.startsWith("agent.suggestion")) return;
    void loadSuggestions();
    peekAgentInbox();
  });
  document.addEventListener("inbox:refresh", () => void loadSuggestions());
  // Redraws from the list in memory, without asking the server.
  onLanguageChanged(renderSuggestionInbox);
  void loadSuggestions();
}

function openAgentInbox(): void {
  // A peek still running would otherwise end in showPanel(null) and shut the panel that was just
  // opened.
  clearTimeout(peekTimer);
  showPanel("is-open");
  // Has to follow showPanel, since nothing inside an inert panel can take the focus.
  byId("inbox-close-btn")?.focus();
  void loadSuggestions();
}

function closeAgentInbox(): void {
  // Read before showPanel makes the panel inert, which can take the focus out of it. The button
  // gets the focus only if it was inside, so closing doesn't pull it away from another place on
  // the page.
  const hadFocus = byId("agent-inbox-panel")?.contains(document.activeElement);
  showPanel(null);
  const button = byId("agent-fab");
  if (hadFocus && button) giveFocusBack(button);
}

/** Lets the closed panel look in for a moment. */
function peekAgentInbox(): void {
  // An open panel is left alone, or the timer below would close it under the user.
  if (isOpen()) return;
  // A second event restarts the time: with events at 0 s and 2 s the panel withdraws at 5 s, not
  // at 3 s.
  clearTimeout(peekTimer);
  showPanel("is-peeking");
  peekTimer = setTimeout(() => showPanel(null), PEEK_MS);
}

/**
 * Sets both classes on each call, so open and peeking exclude each other, and null clears both. To
 * the button a peeking panel counts as closed: it is neither active nor expanded.
 */
function showPanel(state: "is-open" | "is-peeking" | null): void {
  const panel = byId("agent-inbox-panel");
  panel?.classList.toggle("is-open", state === "is-open");
  panel?.classList.toggle("is-peeking", state === "is-peeking");
  if (panel) panel.inert = state !== "is-open"; // nobody tabs into what lies outside the window
  const button = byId("agent-fab");
  button?.classList.toggle("is-active", state === "is-open");
  button?.setAttribute("aria-expanded", String(state === "is-open"));
}

function isOpen(): boolean {
  return byId("agent-inbox-panel")?.classList.contains("is-open") ?? false;
}

async function loadSuggestions(status: "pending" | "resolved" = "pending"): Promise<void> {
  // Forgetting comes before asking, so that of several overlapping loads only the one begun last
  // may fill the list.
  answers.forget();
  const counts = answers.ask();
  try {
    const path = `/api/agent/suggestions?status=${status}`;
    const answer = await apiClient.get<InboxSuggestion[] | { suggestions?: InboxSuggestion[] }>(path);
    if (!counts()) return;
    // The server may answer with a bare array or with an object around it; an answer that has
    // neither counts as an empty list.
    suggestions = (Array.isArray(answer) ? answer : answer?.suggestions) ?? [];
  } catch {
    return; // what was listed before is still the best that is known
  }
  renderSuggestionInbox();
  updateInboxBadges();
}

function updateInboxBadges(): void {
  const count = suggestions.length;
  for (const badge of [byId("inbox-count"), byId("agent-fab-badge")]) {
    if (!badge) continue;
    badge.textContent = String(count);
    badge.hidden = count === 0;
  }
  byId("agent-fab")?.classList.toggle("has-badge", count > 0);
  document.dispatchEvent(new CustomEvent("inbox:count", { detail: { count } }));
}

function renderSuggestionInbox(): void {
  const none = el("p", { className: "hint" }, translate("agentInbox.noPendingSuggestions"));
  byId("inbox-list")?.replaceChildren(...(suggestions.length > 0 ? suggestions.map(suggestionCard) : [none]));
}

function suggestionCard({ id, severity = "", title, body, impact }: InboxSuggestion): HTMLElement {
  const execute = el(
    "button",
    { type: "button", className: "btn btn-small btn-primary" },
    translate("agentInbox.executeBtn"),
  );
  const dismiss = el(
    "button",
    { type: "button", className: "btn btn-small", "aria-expanded": "false" },
    translate("agentInbox.dismissBtn"),
  );
  const buttons = el("div", { className: "actions" }, execute, dismiss);
  const reasons = el("div", { className: "reasons", hidden: true }, ...dismissReasons.map(reasonButton));
  execute.addEventListener("click", () => void resolveSuggestion(id, title, buttons));
  // Each click asks for the opposite of what is shown: hidden reasons give true and unfold,
  // visible ones give false and fold.
  dismiss.addEventListener("click", () => showReasons(Boolean(reasons.hidden)));
  return el(
    "article",
    { className: "inbox-card", "data-sugg-id": id },
    el("h3", { className: "title" }, icon(SEVERITY_ICONS[severity] ?? "info"), tField(title)),
    el("p", {}, tField(body)),
    impact && el("p", { className: "hint num" }, impactText(impact)),
    buttons,
    reasons,
  );

  function showReasons(isShown: boolean): void {
    reasons.hidden = !isShown;
    dismiss.setAttribute("aria-expanded", String(isShown));
  }

  function reasonButton({ value, label, description }: (typeof dismissReasons)[number]): HTMLElement {
    const text = [el("b", {}, translate(label)), el("span", { className: "hint" }, translate(description))];
    const button = el("button", { type: "button", className: "menu-item tall" }, el("span", {}, ...text));
    button.addEventListener("click", () => {
      showReasons(false);
      void dismissSuggestion(id, value);
    });
    return button;
  }
}

/**
 * Without recovered bytes the size is left out: `{ affectedCount: 3 }` passes 3 and an empty
 * suffix to the text.
 */
function impactText({ affectedCount = 0, spaceRecoveredBytes = 0 }: NonNullable<InboxSuggestion["impact"]>): string {
  const size = formatImpactBytes(spaceRecoveredBytes);
  const recoverable = spaceRecoveredBytes > 0 ? translate("agentInbox.recoverableSuffix", size) : "";
  return translate("agentInbox.impactText", affectedCount, recoverable);
}

/**
 * Units are powers of 1024: 1536 gives "1.5 KB", 5242880 gives "5.0 MB" and 1610612736 gives "1.50
 * GB".
 */
function formatImpactBytes(bytes: number): string {
  if (bytes < MB) return `${(bytes / 1024).toFixed(1)} KB`;
  return bytes < GB ? `${(bytes / MB).toFixed(1)} MB` : `${(bytes / GB).toFixed(2)} GB`;
}

async function resolveSuggestion(id: string, title: unknown, buttons: HTMLElement): Promise<void> {
  // Replacing the buttons shows progress and also prevents a second click while the action runs.
  // After a failure the error stays in their place until the cards are drawn again; after a
  // success the reload builds new cards.
  buttons.replaceChildren(el("span", { className: "tone-ok" }, translate("agentInbox.executing")));
  try {
    await carryOutSuggestion(id, title);
  } catch (error) {
    const text = `${translate("agentInbox.failedPrefix")}${errorMessage(error)}`;
    buttons.replaceChildren(el("span", { className: "tone-danger", role: "alert" }, text));
    return;
  }
  await loadSuggestions();
}

async function dismissSuggestion(id: string, reason: string): Promise<void> {
  try {
    // The card stays as it is until the server has accepted the dismissal, so a failure needs only
    // the toast and nothing has to be put back.
    await apiClient.post(`/api/agent/suggestions/${encodeURIComponent(id)}/dismiss`, { reason });
  } catch (error) {
    showToast(errorMessage(error), "error");
    return;
  }
  await loadSuggestions();
}

declare global {
  interface Window {
    openAgentInbox?: typeof openAgentInbox;
  }
}
window.openAgentInbox = openAgentInbox;
