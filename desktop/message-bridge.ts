import type { OneWayChannel, RequestChannel, SyncChannel } from "./channels.d.ts";
import type { MessageHandler, PageBridge, Sender } from "./toolkit/platform.ts";

/**
 * Where the desktop process registers what the page may ask for. Handlers run for the application's own page only;
 * everyone else gets the channel's refusal. One that waits asks `isTrustedAppRenderer(from)` again afterwards, since
 * the page may have been left meanwhile. What the page sends can be anything.
 */
export interface MessageBridge {
  /** The page gets the answer, or an error with the failure's message. */
  onRequest(channel: RequestChannel, handler: MessageHandler): void;
  onMessage(channel: OneWayChannel, handler: MessageHandler): void;
  /** The page stands still until the answer, or its promise, is there. A failure is answered with null. */
  onSyncRequest(channel: SyncChannel, handler: MessageHandler): void;
}

export function createMessageBridge({
  bridge,
  isTrustedAppRenderer,
  ipcDenied,
}: {
  bridge: PageBridge;
  isTrustedAppRenderer: (from: Sender) => boolean;
  /** The text that tells a refused sender why. */
  ipcDenied: string;
}): MessageBridge {
  const denied = () => ({ ok: false, error: ipcDenied });
  const nothing = () => null;
  const emptyList = () => [];
  const deniedText = () => ipcDenied;
  /** Channels whose refusal the page can tell from an answer. The others fail with the text. */
  const refusals: Partial<Record<RequestChannel, () => unknown>> = {
    "browser-workspace": () => fail("BROWSER_BRIDGE_DENIED"),
    "retry-download-import": () => ({ success: false, code: "BROWSER_IMPORT_RETRY_FORBIDDEN" }),
    "open-in-slicer": denied,
    "open-with-slicer": denied,
    "show-item-in-folder": denied,
    "popup-file-menu": denied,
    "uninstall-extension": denied,
    "load-extension": denied,
    "install-extension": denied,
    "open-licenses": deniedText,
    "open-legal-document": deniedText,
    "detect-slicers": emptyList,
    "list-extensions": emptyList,
    "show-multi-folder-dialog": emptyList,
    "show-folder-dialog": nothing,
    "show-plugin-dialog": nothing,
    "show-relink-folder-dialog": nothing,
    "plugin-tool-result": () => ({ ok: false }),
    "plugin-job-done": () => ({ ok: false }),
  };

  return {
    onRequest: (channel, handler) => {
      bridge.handle(channel, guard(handler, refusals[channel] ?? (() => fail(ipcDenied))));
    },
    onMessage: (channel, handler) => bridge.onMessage(channel, guard(handler, nothing)),
    onSyncRequest: (channel, handler) => bridge.handleSync(channel, guard(handler, nothing)),
  };

  function guard(handler: MessageHandler, refuse: () => unknown): MessageHandler {
    return (from, ...args) => (isTrustedAppRenderer(from) ? handler(from, ...args) : refuse());
  }
}

function fail(message: string): never {
  throw new Error(message);
}
