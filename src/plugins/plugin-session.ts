import { recordOrEmpty } from "../../common/exact-record.ts";

/** What a plug-in's requests must show, and where its code lies. */
export interface PluginSession {
  sessionId: string;
  token: string;
  runtime?: unknown;
}

/** Asks the server to let a plug-in run, or to let it go on. The user may have to agree first. */
export async function openPluginSession(pluginId: string, purpose: "start" | "renew"): Promise<PluginSession> {
  const response = await fetch(`/api/plugins/${encodeURIComponent(pluginId)}/session`, {
    method: "POST",
    headers: { "Content-Type": "application/json" },
    body: "{}",
  });
  if (response.ok) return response.json();
  const reason = await refusalText(response);
  throw new Error(reason || `Unable to ${purpose} plugin session (HTTP ${response.status})`);
}

/** Why the server has refused a request; empty when it doesn't say. */
export async function refusalText(response: Response): Promise<string> {
  const answer: unknown = await response.json().catch(() => ({ error: response.statusText }));
  const { error } = recordOrEmpty(answer);
  return typeof error === "string" ? error : String(recordOrEmpty(error).message ?? "");
}
