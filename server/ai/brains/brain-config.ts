import { recordOrEmpty, textOrEmpty } from "../../../common/exact-record.ts";
import { cleanEndpoint, LOCAL_OLLAMA } from "../llm.ts";
import { BrainProviderError } from "./brain-provider.ts";

/** What thinks for the assistant: rules, a local model, a service, or another program that reaches the library itself. */
export const BRAIN_MODES = Object.freeze(["local", "ollama", "api", "external-mcp"] as const);
type BrainMode = (typeof BRAIN_MODES)[number];

/** Tells nothing of the key but whether there is one. */
export interface BrainConfig {
  readonly mode: BrainMode;
  readonly providerId: BrainMode;
  readonly endpoint: string;
  readonly model: string;
  readonly apiKeySet: boolean;
  readonly external: boolean;
}

/** Reads the settings, as they are stored or as the page shows them. */
export function normalizeBrainConfig(given: unknown): BrainConfig {
  const settings = recordOrEmpty(given);
  const chosen = textOrEmpty(settings.agentBrainMode || settings.brainMode).trim();
  const isOllama = chosen === "ollama"; // then the service's settings may be meant for it
  const api = { endpoint: cleanEndpoint(settings.aiEndpoint), model: textOrEmpty(settings.aiModel).trim() };
  const ollama = {
    endpoint: cleanEndpoint(settings.ollamaEndpoint || (isOllama && settings.aiEndpoint) || LOCAL_OLLAMA),
    model: textOrEmpty(settings.ollamaModel || (isOllama && settings.aiModel)).trim() || "llama3",
  };
  const apiKeySet =
    textOrEmpty(settings.aiApiKey).trim() !== "" || settings.aiApiKeySet === true || settings.apiKeySet === true;
  const usual = api.endpoint || apiKeySet ? "api" : ollama.endpoint ? "ollama" : "local";
  const mode = BRAIN_MODES.find((known) => known === (chosen || usual));
  if (!mode) throw new BrainProviderError("INVALID_BRAIN_MODE", `Unsupported Agent brain mode: ${chosen}`);
  const nowhere = { endpoint: "", model: "" };
  const place = { local: nowhere, ollama, api, "external-mcp": nowhere }[mode];
  return Object.freeze({ mode, providerId: mode, ...place, apiKeySet, external: mode === "external-mcp" });
}
