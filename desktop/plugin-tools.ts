import { completionGuard } from "../server/plugins/completion-guard.ts";
import type { DesktopContext } from "./desktop-context.ts";

/** Takes the page's answers to the calls that the server has sent to the tools of its plug-ins. */
export function setupPluginIPC({ messages }: Pick<DesktopContext, "messages">): void {
  messages.onRequest("plugin-tool-result", (from, answer) => ({ ok: completionGuard.consume(from, answer) }));
  messages.onRequest("plugin-job-done", () => ({ ok: false })); // no job waits for one
}
