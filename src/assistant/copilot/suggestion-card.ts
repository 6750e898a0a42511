/*
 * Shows a proposal of the assistant as a notice above the library and removes it once it is
 * settled. The suggestion's id, kept in a data attribute, is the only record of which cards are
 * shown: it stops duplicates and lets removeSuggestionCard find a card from outside. A click on an
 * action goes through carryOutSuggestion, then the card leaves and the models are fetched again.
 */
import { el } from "../../shell/element.ts";
import { tField, translate, translateKey } from "../../shell/i18n.ts";
import { icon } from "../../shell/icon-element.ts";
import { disableForNow } from "../../shell/overlays/page-dialog.ts";
import { placeAboveLibrary } from "../above-library.ts";
import { pulseCard } from "../agent-canvas.ts";
import { carryOutSuggestion } from "../suggested-action.ts";
import { appendCopilotLog, appendCopilotMessage } from "./messages.ts";
import { reasonOf } from "./one-request.ts";

/** What the assistant proposes by itself, as the server announces it. */
export interface AgentSuggestion {
  suggestionId?: string;
  type?: string;
  severity?: string;
  title?: unknown;
  body?: unknown;
  affectedIds?: string[];
  actions?: SuggestedAction[];
}

/**
 * Carries only the button's text, where labelKey wins over label. The server is told an action by
 * its place in the list, so the order must stay as it came.
 */
interface SuggestedAction {
  labelKey?: string;
  labelArgs?: unknown[];
  label?: string;
}

const ICONS: Readonly<Record<string, string>> = { duplicates: "copy", cluster: "link", damage: "circle-alert" };
const INFO_SHOWN_FOR_MS = 28_000;
const FLASH_MS = 3600;

/** Shows a suggestion above the library, with a button for each thing that can be done about it. */
export function showSuggestionCard(suggestion: AgentSuggestion, fetchModels: () => Promise<void>): void {
  const { suggestionId, type = "", severity, title, body, affectedIds = [], actions = [] } = suggestion;
  // A repeated announcement leaves the shown card as it is, and its new content isn't taken over.
  if (!suggestionId || findSuggestionCard(suggestionId)) return;
  const dismissTitle = translate("agentInbox.close");
  const dismiss = el("button", { type: "button", className: "icon-btn", title: dismissTitle }, icon("x", 14));
  const buttons = actions.map((action, index) => {
    const className = index === 0 ? "btn btn-small btn-primary" : "btn btn-small";
    const label = action.labelKey ? translateKey(action.labelKey, ...(action.labelArgs ?? [])) : action.label;
    const button = el("button", { type: "button", className }, label);
    button.addEventListener("click", async () => {
      // No second action can start while the first is under way. The list is complete by now, as
      // this runs on a click, after map has returned.
      for (const other of buttons) disableForNow(other);
      try {
        await carryOutSuggestion(suggestionId, title, index);
      } catch (error) {
        appendCopilotMessage("error", translate("copilot.executionFailedPrefix", reasonOf(error)));
      }
      // Reached after a failure too: the reason then stands in the chat, and the models are
      // fetched either way.
      card.remove();
      await fetchModels();
    });
    return button;
  });
  // Only the first line of the body is shown, so "a\nb" gives "a".
  const card = el(
    "section",
    { className: "agent-notice", role: "status", "data-suggestion": suggestionId },
    icon(ICONS[type] ?? "sparkles"),
    el("div", {}, el("b", {}, tField(title)), el("p", { className: "hint" }, tField(body).split("\n")[0])),
    ...buttons,
    dismiss,
  );
  dismiss.addEventListener("click", () => card.remove());
  placeAboveLibrary(card);
  for (const id of affectedIds) pulseCard(id, "var(--accent)", FLASH_MS);
  // Other severities stay until somebody acts on the card, dismisses it or settles the suggestion
  // elsewhere.
  if (severity !== "info") return;
  setTimeout(() => {
    // A card that is already gone must not be reported as moved to the inbox.
    if (!card.isConnected) return;
    card.remove();
    appendCopilotLog(translate("copilot.suggestionMovedToInbox"));
  }, INFO_SHOWN_FOR_MS);
}

/** When somebody has dealt with the suggestion elsewhere, such as in the inbox. */
export function removeSuggestionCard(suggestionId: string): void {
  findSuggestionCard(suggestionId)?.remove();
}

function findSuggestionCard(suggestionId: string): Element | null {
  // Escaping keeps a quote or backslash in an id from ending the attribute value early.
  return document.querySelector(`[data-suggestion="${CSS.escape(suggestionId)}"]`);
}
