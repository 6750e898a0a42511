import { type PluginHost, withQuery } from "./plugin-host.ts";

interface PageEvent {
  id: number | string;
  ts: string;
  type: string;
  [member: string]: unknown;
}

const POLL_INTERVAL_MS = 1000;
const MAX_EVENTS = 100;
/** An import creates hundreds of assets a second, and whoever waits for these must hear of each. */
const MAX_EVENTS_OF_TYPE = 500;

/** What happens in the library. The page's own event stream can't carry who listens, so plug-ins ask again and again. */
export function createEvents(host: PluginHost) {
  return { subscribe, recent };

  /**
   * Calls back with every event of a type from now on: "model.created", "model.*" or "*". Answers how to stop that.
   */
  function subscribe(type: string, callback: (event: PageEvent) => unknown): () => void {
    host.requirePermission("events:subscribe");
    if (host.isStopped()) return () => {};
    const isFamily = type === "*" || type.endsWith(".*");
    const wanted = isFamily ? { limit: MAX_EVENTS } : { type, limit: MAX_EVENTS_OF_TYPE };
    let latest = new Date().toISOString();
    /** What was told of the latest moment: more can be stored for it after an answer has left. */
    const told = new Set<PageEvent["id"]>();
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
        const since = new Date(Date.parse(latest) - 1).toISOString();
        const events = await readSince(since);
        for (const event of events.reverse()) {
          if (!host.openSubscriptions.has(unsubscribe)) return;
          if (told.has(event.id)) continue;
          if (event.ts > latest) {
            latest = event.ts;
            told.clear();
          }
          told.add(event.id);
          if (fits(event.type, type)) await callback(event);
        }
      } catch (error) {
        if (host.openSubscriptions.has(unsubscribe)) {
          console.warn(`[Plugin ${host.manifest.id}] Event polling failed:`, error);
        }
      } finally {
        isAsking = false;
      }
    }

    /** The newest first. A hidden page asks once a minute only, and an import doesn't wait for it. */
    async function readSince(since: string): Promise<PageEvent[]> {
      const events: PageEvent[] = [];
      let page: PageEvent[];
      do {
        ({ events: page } = await recent({ since, ...wanted, beforeId: events.at(-1)?.id }));
        events.push(...page);
      } while (!isFamily && page.length === wanted.limit);
      return events;
    }
  }

  /** The newest first. */
  async function recent(options: { since?: string; type?: string; beforeId?: PageEvent["id"]; limit?: number } = {}) {
    host.requirePermission("events:subscribe");
    return host.request<{ events: PageEvent[] }>("GET", withQuery("/api/events", options));
  }
}

function fits(type: string, wanted: string): boolean {
  if (wanted === "*" || wanted === type) return true;
  return wanted.endsWith(".*") && type.startsWith(wanted.slice(0, -2));
}
