import { apiClient } from "../../shell/api.ts";
import { errorMessage } from "../../shell/display-values.ts";
import { byId } from "../../shell/element.ts";
import { type TextKey, translate } from "../../shell/i18n.ts";
import { disableDuring } from "../../shell/overlays/page-dialog.ts";
import { createMessageLine } from "../plugins/message-line.ts";

interface Preset {
  endpoint: string;
  model: string;
  keyHint: TextKey;
  /** A service on this computer needs none. */
  hasNoKey?: boolean;
}

const PRESETS: Readonly<Record<string, Preset>> = {
  deepseek: { endpoint: "https://api.deepseek.com", model: "deepseek-chat", keyHint: "aiConfig.fillDeepseekKey" },
  openai: { endpoint: "https://api.openai.com/v1", model: "gpt-4o-mini", keyHint: "aiConfig.fillOpenaiKey" },
  ollama: {
    endpoint: "http://localhost:11434",
    model: "llama3",
    keyHint: "aiConfig.apiKeyOllamaHint",
    hasNoKey: true,
  },
};
const SAVED_SHOWN_FOR_MS = 2000;

const say = createMessageLine("ai-config-msg");

/** Binds the form that names the language model. */
export function initAiConfig(): void {
  const save = byId<HTMLButtonElement>("save-ai-config-btn");
  save?.addEventListener("click", () => void saveAiConfig(save));
  for (const [name, preset] of Object.entries(PRESETS)) {
    byId(`ai-preset-${name}`)?.addEventListener("click", () => fillFrom(preset));
  }
}

/** Shows what is stored, as far as the server says; the key stays there. */
export function showAiConfig(stored: { aiEndpoint?: string; aiModel?: string; aiApiKeySet?: boolean }): void {
  field("endpoint").value = stored.aiEndpoint ?? "";
  field("model").value = stored.aiModel || "llama3";
  field("apikey").value = "";
  hintAtKey(stored.aiApiKeySet ? "aiConfig.apiKeySetPlaceholder" : "html.aiApiKeyPh");
}

async function saveAiConfig(button: HTMLButtonElement): Promise<void> {
  const [aiEndpoint, aiModel, aiApiKey] = [textIn("endpoint"), textIn("model"), textIn("apikey")];
  if (aiEndpoint && !/^https?:\/\//i.test(aiEndpoint)) {
    say(translate("aiConfig.endpointMustStartHttp"), "danger");
    return;
  }
  await disableDuring(button, async () => {
    try {
      await apiClient.post("/api/config/ai", { aiEndpoint, aiModel, ...(aiApiKey && { aiApiKey }) });
      say(translate("autonomySettings.savedMsg"), "ok", SAVED_SHOWN_FOR_MS);
    } catch (error) {
      say(`${translate("settings.saveFailed")} ${errorMessage(error)}`, "danger");
    }
  });
}

/** Nothing is stored before the user saves it. */
function fillFrom({ endpoint, model, keyHint, hasNoKey }: Preset): void {
  field("endpoint").value = endpoint;
  field("model").value = model;
  hintAtKey(keyHint);
  if (hasNoKey) field("apikey").value = "";
  else field("apikey").focus();
}

function hintAtKey(textKey: TextKey): void {
  field("apikey").dataset.i18nPlaceholder = textKey; // the language can be changed in the next category
  field("apikey").placeholder = translate(textKey);
}

function textIn(name: "endpoint" | "model" | "apikey"): string {
  return field(name).value.trim();
}

function field(name: "endpoint" | "model" | "apikey"): HTMLInputElement {
  return byId<HTMLInputElement>(`ai-${name}-input`)!;
}
