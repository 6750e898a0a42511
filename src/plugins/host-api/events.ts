import { type PluginHost, withQuery } from "./plugin-host.ts";

interface PageEvent {
  ts: string;
  type: string;
  [member: string]: unknown;
}

const POLL_INTERVAL_MS = 1000;
const MAX_EVENTS = 100;

/** What happens in the library. The page's own event stream can't carry who listens, so plug-ins ask again and again. */
export function createEvents(host: PluginHost) {
  return { subscribe, recent };

  /**
   * Calls back with every event of a type from now on: "model.created", "model.*" or "*". Answers how to stop that.
   */
  function subscribe(type: string, callback: (event: PageEvent) => unknown): () => void {
    host.requirePermission("events:subscribe");
    let since = new Date().toISOString();
    let isAsking = false;
    const timer = setInterval(poll, POLL_INTERVAL_MS);
    host.openSubscriptions.add(unsubscribe);
    void poll();
    return unsubscribe;

    function unsubscribe(): void {
      clearInterval(timer);
      host.openSubscriptions.delete(unsubscribe);
    }

    async function poll(): Promise<void> {
      if (isAsking) return; // two answers at once would tell of the same events
      isAsking = true;
      try {
        const { events } = await recent({ since, limit: MAX_EVENTS });
        for (const event of events.reverse()) {
          if (!host.openSubscriptions.has(unsubscribe)) return;
          if (event.ts > since) since = event.ts;
          if (fits(event.type, type)) callback(event);
        }
      } catch (error) {
        if (host.openSubscriptions.has(unsubscribe)) {
          console.warn(`[Plugin ${host.manifest.id}] Event polling failed:`, error);
        }
      } finally {
        isAsking = false;
      }
    }
  }

  /** The newest first. */
  async function recent(options: { since?: string; type?: string; limit?: number } = {}) {
    host.requirePermission("events:subscribe");
    return host.request<{ events: PageEvent[] }>("GET", withQuery("/api/events", options));
  }
}

function fits(type: string, wanted: string): boolean {
  if (wanted === "*" || wanted === type) return true;
  return wanted.endsWith(".*") && type.startsWith(wanted.slice(0, -2));
}
