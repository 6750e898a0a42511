import { BUILTIN_TOOL_RISK } from "../../../common/agent-tool-spec.ts";
import type { AppContext } from "../app-context.ts";
import { byId } from "../element.ts";
import { type ServerEvent, subscribeEventStatus, subscribeEvents } from "./sse-bus.ts";

const REFETCH_DELAY_MS = 300;
/** What the views of assets follow. */
const ASSET_EVENTS = ["model.updated", "model.created", "model.deleted", "model.batch_", "asset.product."];

/**
 * Keeps the library in step with the server, and passes events on to the views that follow them on the document.
 * `firstRead` ends when the page has read the library for the first time.
 */
export function followServerEvents({ fetchModels }: Pick<AppContext, "fetchModels">, firstRead: Promise<void>): void {
  let refetchTimer: ReturnType<typeof setTimeout> | undefined;
  let mayHaveMissed = true;

  subscribeEvents((event) => {
    if (mayChangeLibrary(event)) refetchSoon();
    if (ASSET_EVENTS.some((beginning) => event.type.startsWith(beginning))) passOn("sse:model", event);
    if (event.type.startsWith("workflow.")) passOn("sse:workflow", event);
    if (event.type.startsWith("agent.")) passOn("sse:agent", event);
  });
  // The server doesn't repeat what it said while nobody listened, as between the first read and the first connection.
  subscribeEventStatus((status) => {
    if (status === "connected" && mayHaveMissed) void firstRead.then(refetchSoon); // sooner, its answer would be dropped
    mayHaveMissed = status === "disconnected";
  });

  /** A burst of changes costs one request. */
  function refetchSoon() {
    clearTimeout(refetchTimer);
    refetchTimer = setTimeout(() => void fetchModels(), REFETCH_DELAY_MS);
  }
}

/** Shows the inbox's count on whichever of the badges exists. */
export function followInboxCount(): void {
  document.addEventListener("inbox:count", (event) => {
    const count = Number((event as CustomEvent<{ count?: number } | null>).detail?.count ?? 0);
    for (const badge of [byId("inbox-nav-badge"), byId("sb-agent-inbox-badge")]) {
      if (!badge) continue;
      badge.textContent = String(count);
      badge.hidden = count <= 0;
    }
  });
}

function passOn(name: "sse:model" | "sse:workflow" | "sse:agent", event: ServerEvent): void {
  document.dispatchEvent(new CustomEvent(name, { detail: event }));
}

/** Whether the library may show something else now. An undo brings no event of its own for the asset. */
function mayChangeLibrary({ type, payload }: ServerEvent): boolean {
  if (type === "agent.tool_called") return BUILTIN_TOOL_RISK[String(payload.toolName)] !== "L0";
  return type === "agent.action_undone" || /^(?:model|collection|asset\.product)\./.test(type);
}
