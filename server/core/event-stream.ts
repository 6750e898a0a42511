import type { ServerResponse } from "node:http";
import type { Database } from "better-sqlite3";
import type { EventBus } from "./event-bus.ts";
import { eventsAfter } from "./stored-events.ts";

export const MAX_EVENT_STREAMS = 50;
const HEARTBEAT_MS = 25_000;
const MAX_UNREAD_BYTES = 8 * 1024 * 1024;

const STREAM_HEADERS = {
  "Content-Type": "text/event-stream",
  "Cache-Control": "no-cache",
  Connection: "keep-alive",
  "Access-Control-Allow-Origin": "*",
};

/** Answers the function that turns a response into a stream of events; it refuses (false) when too many are open. */
export function createEventStreams({ db, bus }: { db: Database; bus: EventBus }) {
  let openStreams = 0;
  return function openEventStream(response: ServerResponse, lastEventId?: string): boolean {
    if (openStreams >= MAX_EVENT_STREAMS) return false;
    openStreams += 1;
    for (const [name, value] of Object.entries(STREAM_HEADERS)) response.setHeader(name, value);
    // A client that is gone shows up as an error of the next write; its slot is freed when the response closes.
    response.on("error", () => {});

    // No pause from here to the subscription, or events could fall between what is replayed and what comes live.
    replay(lastEventId);
    response.write(":ok\n\n");
    bus.subscribe("*", send);
    const heartbeat = setInterval(() => response.write(":heartbeat\n\n"), HEARTBEAT_MS);
    response.once("close", () => {
      openStreams -= 1;
      bus.unsubscribe("*", send);
      clearInterval(heartbeat);
    });
    return true;

    function replay(after: string | undefined) {
      if (!after) return;
      try {
        for (const event of eventsAfter(db, after)) send(event);
      } catch {
        // Live events are worth more than none: the client can still ask for the stored ones.
      }
    }

    function send(event: { ts: string }) {
      // A client that has stopped reading would fill the memory. It can come back and ask for what it missed.
      if (response.writableLength > MAX_UNREAD_BYTES) {
        response.destroy();
        return;
      }
      try {
        response.write(`id: ${event.ts}\ndata: ${JSON.stringify(event)}\n\n`);
      } catch {
        // A failure here would reach the code that announces the event.
      }
    }
  };
}
