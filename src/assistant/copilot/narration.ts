/*
 * Turns server events into what the chat shows. Suggestion events add or remove a suggestion card,
 * whoever caused them, while changes to assets are logged only when the assistant made them. A
 * deleted asset's library card is also marked as leaving.
 */
import type { AppContext } from "../../shell/app-context.ts";
import type { ServerEvent } from "../../shell/events/sse-bus.ts";
import { translate } from "../../shell/i18n.ts";
import { findCard } from "../asset-cards.ts";
import { appendCopilotLog } from "./messages.ts";
import { type AgentSuggestion, removeSuggestionCard, showSuggestionCard } from "./suggestion-card.ts";

const NARRATED = {
  "model.updated": "copilot.updatedToast",
  "model.created": "copilot.createdToast",
  "model.deleted": "copilot.removedToast",
} as const;
const SHORT_ID_LENGTH = 8;

/** Tells in the chat what the assistant changes, and shows what it suggests. What happens to the cards is the canvas's. */
export function handleAgentEvent(event: ServerEvent, app: Pick<AppContext, "getModels" | "fetchModels">): void {
  const { type, payload } = event;
  // Comes before the check for an id, so a suggestion is passed on even if its event has none.
  if (type === "agent.suggestion") showSuggestionCard(payload as AgentSuggestion, app.fetchModels);
  const id = String(payload.id ?? (event.data as { id?: unknown } | undefined)?.id ?? "");
  if (!id) return;
  if (type === "agent.suggestion.resolved" || type === "agent.suggestion.dismissed") removeSuggestionCard(id);
  if (type === "model.deleted") findCard(id)?.classList.add("leaving"); // the library is read again in a moment
  const isAgent = event.actorType === "agent" || event.source === "agent";
  // hasOwn accepts only the three types listed in NARRATED, not names that every object inherits.
  if (!isAgent || !Object.hasOwn(NARRATED, type)) return;
  // The event's own name comes first, then the one in the loaded library, and last the shortened
  // id: "abcdefghij" becomes "abcdefgh…".
  const name = payload.name || app.getModels().find((asset) => asset.id === id)?.name;
  const text = NARRATED[type as keyof typeof NARRATED];
  appendCopilotLog(translate(text, String(name || `${id.slice(0, SHORT_ID_LENGTH)}…`)));
}
