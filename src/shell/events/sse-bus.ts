import { isPlainRecord } from "../../../common/exact-record.ts";

/** One message of the server's event stream. */
export interface ServerEvent {
  /** Such as "model.updated" or "import.progress". */
  type: string;
  payload: Record<string, unknown>;
  /** ISO time. */
  ts: string;
  [member: string]: unknown;
}
type StreamStatus = "connected" | "disconnected";

const RECONNECT_DELAY_MS = 5000;

const eventHandlers = new Set<(event: ServerEvent) => void>();
const statusHandlers = new Set<(status: StreamStatus) => void>();
let isFollowing = false;
let lastStatus: StreamStatus | null = null;
let source: EventSource | null = null;
let reconnectTimer: ReturnType<typeof setTimeout> | undefined;

/** Follows the server's events; gives the way to stop that. The stream opens with the first subscription. */
export function subscribeEvents(handler: (event: ServerEvent) => void): () => void {
  return subscribe(eventHandlers, handler);
}

export function subscribeEventStatus(handler: (status: StreamStatus) => void): () => void {
  return subscribe(statusHandlers, handler);
}

/**
 * A browser has six connections for all pages of a site, and each stream keeps one: with six pages open, nothing could be
 * read or saved any more. So one page follows the stream and tells the others; when it goes, the next one takes over.
 */
const otherPages = globalThis.navigator?.locks ? new BroadcastChannel("server-events") : null;

function follow(): void {
  if (isFollowing) return;
  isFollowing = true;
  if (!otherPages) {
    followWhileSeen();
    return;
  }
  otherPages.addEventListener("message", ({ data: { event, status } }) => {
    if (event) tellAll(eventHandlers, event);
    else if (status) takeStatus(status);
    else if (source && lastStatus) otherPages.postMessage({ status: lastStatus });
  });
  otherPages.postMessage({}); // a new page asks how the stream stands
  document.addEventListener("resume", waitForTurn);
  waitForTurn();
}

/** Browsers reach other computers without locks. There, a page only keeps a connection while it can be seen. */
function followWhileSeen(): void {
  const followOrLeave = () => (document.hidden ? leaveStream() : connectEventStream());
  document.addEventListener("visibilitychange", followOrLeave);
  followOrLeave();
}

function waitForTurn(): void {
  const frozen = new AbortController();
  const { signal } = frozen;
  // Browsers freeze pages that nobody looks at: one that kept its turn would leave the others without news.
  document.addEventListener("freeze", () => frozen.abort(), { once: true });
  const followUntilFrozen = () => {
    if (lastStatus) announceStatus("disconnected"); // nobody has listened since the last page went
    connectEventStream();
    return new Promise<void>((endTurn) => {
      signal.addEventListener("abort", () => {
        leaveStream();
        endTurn();
      });
    });
  };
  navigator.locks.request("server-events", { signal }, followUntilFrozen).catch(() => {}); // frozen before its turn
}

function takeStatus(status: StreamStatus): void {
  lastStatus = status;
  tellAll(statusHandlers, status);
}

function connectEventStream(): void {
  if (source) return;
  const stream = new EventSource("/api/events/stream");
  source = stream;
  stream.onopen = () => announceStatus("connected");
  stream.onmessage = ({ data }) => {
    const event = readEvent(data);
    if (!event) return;
    otherPages?.postMessage({ event });
    tellAll(eventHandlers, event);
  };
  stream.onerror = () => {
    announceStatus("disconnected");
    stream.close();
    source = null;
    clearTimeout(reconnectTimer);
    reconnectTimer = setTimeout(connectEventStream, RECONNECT_DELAY_MS);
  };
}

/** What happens from now on is missed: whoever hears "connected" again has to read anew. */
function leaveStream(): void {
  clearTimeout(reconnectTimer);
  source?.close();
  source = null;
  announceStatus("disconnected");
}

function announceStatus(status: StreamStatus): void {
  otherPages?.postMessage({ status });
  takeStatus(status);
}

function subscribe<Value>(handlers: Set<(value: Value) => void>, handler: (value: Value) => void): () => void {
  follow();
  handlers.add(handler);
  return () => void handlers.delete(handler);
}

/** One failing handler must not keep the news from the others. */
function tellAll<Value>(handlers: ReadonlySet<(value: Value) => void>, value: Value): void {
  for (const handler of handlers) {
    try {
      handler(value);
    } catch {
      // see above
    }
  }
}

function readEvent(data: unknown): ServerEvent | null {
  if (typeof data !== "string" || data === "" || data.startsWith(":")) return null;
  try {
    const value: unknown = JSON.parse(data);
    if (!isPlainRecord(value) || typeof value.type !== "string") return null;
    return { ...value, payload: isPlainRecord(value.payload) ? value.payload : {} } as ServerEvent;
  } catch {
    return null;
  }
}
