import { apiClient } from "../../shell/api.ts";
import { byId } from "../../shell/element.ts";
import { type TextKey, translate } from "../../shell/i18n.ts";
import { disableDuring } from "../../shell/overlays/page-dialog.ts";
import { createMessageLine } from "../plugins/message-line.ts";

const SHOWN_FOR_MS = 3000;
const KEY_BYTES = 32;

const say = createMessageLine("mcp-config-msg");

/** Binds the form with the key by which outside programs reach the library. */
export function initApiKey(): void {
  const save = byId<HTMLButtonElement>("save-mcp-config-btn");
  save?.addEventListener("click", () => void disableDuring(save, saveApiKey));
}

/** The key itself never comes back from the server, only whether there is one. */
export function showApiKey({ mcpApiKey }: { mcpApiKey?: string }): void {
  emptyField(mcpApiKey === "***" ? "settings.mcpKeySetPlaceholder" : "settings.mcpKeyGenPlaceholder");
}

/** A field left blank keeps the key that is set. Where none is, it gets a new one, which is shown this once. */
async function saveApiKey(): Promise<void> {
  const typed = keyField()?.value.trim();
  try {
    const made = typed ? null : await makeMissingKey();
    const mcpApiKey = typed || made;
    await apiClient.post("/api/settings", mcpApiKey ? { mcpApiKey } : {});
    if (keyField()?.value.trim() === typed) emptyField("settings.mcpKeySetPlaceholder"); // else the next one is being typed
    if (made) showOnce(made);
    else say(translate("autonomySettings.savedMsg"), "ok", SHOWN_FOR_MS);
  } catch {
    say(translate("settings.saveFailed"), "danger", SHOWN_FOR_MS);
  }
}

async function makeMissingKey(): Promise<string | null> {
  const { mcpApiKey } = await apiClient.get<{ mcpApiKey?: string }>("/api/settings");
  if (mcpApiKey) return null;
  const bytes = crypto.getRandomValues(new Uint8Array(KEY_BYTES));
  return Array.from(bytes, (byte) => byte.toString(16).padStart(2, "0")).join("");
}

function showOnce(key: string): void {
  const input = keyField();
  if (!input) return;
  input.type = "text";
  input.value = key;
  input.select();
  say(translate("aiConfig.keyMade"), "ok");
}

function emptyField(hint: TextKey): void {
  const input = keyField();
  if (!input) return;
  input.type = "password";
  input.value = "";
  input.dataset.i18nPlaceholder = hint;
  input.placeholder = translate(hint);
  say("");
}

function keyField(): HTMLInputElement | null {
  return byId<HTMLInputElement>("mcp-apikey-input");
}
