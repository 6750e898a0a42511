/*
 * Runs the chat panel: it opens and closes it, sends what is typed and passes each reply on. A
 * message goes through exchange, which handles waiting and failure, and its reply reaches
 * showReply, which either reports the outcome or asks for confirmation. Server events take a
 * separate path to handleAgentEvent. initCopilot has to set `app` first, since replies and events
 * use it to read the library.
 */
import { openSettingsWindow } from "../../settings/settings-window.ts";
import { apiClient } from "../../shell/api.ts";
import { type AppContext, standBy } from "../../shell/app-context.ts";
import { byId, setHidden } from "../../shell/element.ts";
import { subscribeEventStatus, subscribeEvents } from "../../shell/events/sse-bus.ts";
import { currentLanguage, translate } from "../../shell/i18n.ts";
import { giveFocusBack } from "../../shell/overlays/a11y.ts";
import { closeByEscape } from "../../shell/overlays/escape-key.ts";
import { showCompileWarnings } from "../compile-warnings.ts";
import { type Outcome, showOutcome } from "./executed-actions.ts";
import { appendCopilotActionMessage, appendCopilotMessage, restoreMessages } from "./messages.ts";
import { handleAgentEvent } from "./narration.ts";
import { exchange, isBusy, showStatus, stopWaiting } from "./one-request.ts";
import { type PlanQuestion, showConfirmPlan } from "./plan-question.ts";
import { copilotReplyText } from "./replies.ts";

interface CopilotChatReply extends Outcome, Partial<PlanQuestion> {
  needsConfirm?: boolean;
  compileWarnings?: string[];
}

type Given = Pick<AppContext, "fetchModels" | "getModels">;
let app: Given = standBy;

/** The chat with the assistant: it is told in plain words what to do, and asks before it changes much. */
export function initCopilot(given: Given): void {
  app = given;
  subscribeEventStatus(showStatus);
  subscribeEvents((event) => handleAgentEvent(event, app));
  bindCopilotControls();
  // The greeting is kept like other messages, so a later start finds it in the history and doesn't
  // add another.
  if (!restoreMessages()) appendCopilotMessage("system", translate("copilot.readyMsg"));
  void offerSetup();
}

function openCopilot(): void {
  // The panel is shown first, because a hidden element can neither be scrolled nor take the focus.
  setHidden("copilot-island", false);
  document.body.classList.add("copilot-open");
  const list = byId("copilot-messages");
  list?.scrollTo({ top: list.scrollHeight });
  byId("copilot-input")?.focus();
}

function closeCopilot(): void {
  // Asked before hiding, as a hidden panel loses the focus. If the focus was elsewhere, it stays
  // there.
  const hadFocus = byId("copilot-island")?.contains(document.activeElement);
  setHidden("copilot-island", true);
  document.body.classList.remove("copilot-open");
  const opener = byId("copilot-btn");
  if (hadFocus && opener) giveFocusBack(opener);
}

function bindCopilotControls(): void {
  byId("copilot-btn")?.addEventListener("click", openCopilot);
  byId("copilot-close-btn")?.addEventListener("click", closeCopilot);
  closeByEscape(byId("copilot-island"), closeCopilot);
  // One button serves for both: while a request runs a click stops the wait, otherwise it sends.
  byId("copilot-send-btn")?.addEventListener("click", () => (isBusy() ? stopWaiting() : void sendCopilotMessage()));
  byId("copilot-input")?.addEventListener("keydown", (event) => {
    if (event.key !== "Enter" || event.shiftKey || event.isComposing) return; // Enter also ends a Chinese word
    event.preventDefault();
    void sendCopilotMessage();
  });
}

async function sendCopilotMessage(): Promise<void> {
  const input = byId<HTMLInputElement>("copilot-input");
  const message = input?.value.trim();
  // Checked before the input is cleared, so Enter during a running request leaves the typed text
  // where it is. Text of spaces alone is trimmed to nothing and not sent.
  if (!input || !message || isBusy()) return;
  input.value = "";
  appendCopilotMessage("user", message);
  await exchange({
    // The signal ties the request to exchange, which aborts it when the user stops or the time
    // limit passes.
    ask: (signal) => apiClient.post<CopilotChatReply>("/api/ai/chat", { message, lang: currentLanguage() }, { signal }),
    use: showReply,
    failureText: (reason) => translate("copilot.errorPrefix", reason),
  });
}

function showReply(reply: CopilotChatReply): void {
  showCompileWarnings(reply.compileWarnings);
  const { needsConfirm, runId } = reply;
  // A reply that needs no confirmation is already an outcome. Otherwise its text is shown first
  // and the question follows, but only with a `runId`, which names the run to be confirmed.
  if (!needsConfirm) {
    showOutcome(reply, runId, app.fetchModels);
    return;
  }
  appendCopilotMessage("agent", copilotReplyText(reply));
  if (runId) showConfirmPlan({ ...reply, runId }, app.fetchModels);
}

/** Without a language model the assistant can do nothing, so every start says where to name one. */
async function offerSetup(): Promise<void> {
  try {
    const { aiApiKeySet, aiEndpoint } = await apiClient.get<{ aiApiKeySet?: boolean; aiEndpoint?: string }>(
      "/api/config/ai",
    );
    // Either a key or an endpoint is enough to count as set up, so a model that needs no key
    // brings no notice.
    if (aiApiKeySet || aiEndpoint) return;
  } catch {
    return; // whether one is set isn't known
  }
  const [text, button] = [translate("copilot.noAiConfiguredMsg"), translate("copilot.configureAiBtn")];
  appendCopilotActionMessage(text, button, () => void openSettingsWindow("agent"));
}

declare global {
  interface Window {
    openCopilot?: typeof openCopilot;
    closeCopilot?: typeof closeCopilot;
  }
}
window.openCopilot = openCopilot;
window.closeCopilot = closeCopilot;
